import { failure } from '#base/failure';
import { freezeDeep } from '#yarex4/freeze';
import type { Turn } from '#yarex4/types';

/**
 * The transcript of a turn is many times larger than the rest of the research and hardly ever
 * looked at: contexts hold turns with `null` in its place.
 */
export const transcriptKeys = ['response', 'timeline'];

export function withoutTranscript(turn: Turn): Turn {
  const { response } = turn;
  if (!response?.timeline) return turn;
  return freezeDeep({ ...turn, response: { ...response, timeline: null } });
}

/** Writing back what a context holds would lose it. */
export function assertTranscript({ id, response }: Turn): void {
  if (response?.timeline !== null) return;
  throw failure('E_FIELD', `写入的轮次缺少过程记录，请先完整读取：${id}`);
}
