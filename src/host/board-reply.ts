import type { CardNode } from '#view/board';
import { Reply } from './router.ts';
import type { ProjectSpace } from './services.ts';
import { jsonObject, streamText } from './snapshot/json-text.ts';
import { readBoardPart } from './snapshot/parts.ts';

/**
 * What a page gets after a change: the board as it is now, and the card that it asked for. The
 * thousands of others are not serialised again.
 */
export async function boardReply(
  space: ProjectSpace,
  { status = 200, ...more }: { status?: number; card?: CardNode } = {},
): Promise<Reply> {
  const { fields } = await readBoardPart(space);
  return new Reply(status, streamText(jsonObject(more, fields)));
}
