import { subagentView, withSubagents } from '#agent/subagents';
import { deterministicScholarCodename } from '#agent/subagents/codenames';
import type { TranscriptTools } from '#research/host-store';
import { withMessagePhases } from './message-phases.ts';
import { Transcript } from './transcript.ts';

/** With these the research turns the logs of a turn into the transcript that it keeps. */
export const transcriptTools: TranscriptTools = {
  readTranscript: async (log) => (await Transcript.from(log)).view(),
  withMessagePhases,
  subagentView,
  withSubagents,
  deterministicScholarCodename,
};
