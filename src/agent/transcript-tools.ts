import type { TranscriptTools } from '#research/host-store';
import { deterministicScholarCodename } from './codenames.ts';
import { withMessagePhases } from './message-phases.ts';
import { subagentView, withSubagents } from './subagents.ts';
import { Transcript } from './transcript.ts';

/** With these the research turns the logs of a turn into the transcript that it keeps. */
export const transcriptTools: TranscriptTools = {
  readTranscript: async (log) => (await Transcript.from(log)).view(),
  withMessagePhases,
  subagentView,
  withSubagents,
  deterministicScholarCodename,
};
