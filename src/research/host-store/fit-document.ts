import { failure } from '#base/failure';
import { json } from '#yarex4/format';
import { metadataLimitBytes } from '#yarex4/safe-path';
import type { ConversationMeta, Turn } from '#yarex4/types';

type Lists = Readonly<Record<string, readonly unknown[]>>;

/**
 * The turn as it can be read again: a single file above the limit would keep the whole project from
 * opening. The oldest items of the transcript go first.
 */
export function fitTurn(turn: Turn): Turn {
  const { response } = turn;
  if (!response?.timeline) return shrink({}, () => turn);
  return shrink(response.timeline as Lists, (timeline) => ({
    ...turn,
    response: { ...response, timeline },
  }));
}

/** The same for a conversation, which keeps the progress of many paper tasks. */
export function fitConversation(meta: ConversationMeta): ConversationMeta {
  const { paperWorks } = meta;
  return shrink(paperWorks ? { paperWorks } : {}, (lists) => ({ ...meta, ...lists }));
}

function shrink<Document>(lists: Lists, documentWith: (lists: Lists) => Document): Document {
  const whole = documentWith(lists);
  if (sizeOf(whole) <= metadataLimitBytes) return whole;
  const rest = sizeOf(documentWith(keepNewest(lists, 0)));
  if (rest > metadataLimitBytes) {
    throw failure('L_RESOURCE_LIMIT', '对话记录超过 8 MiB，未写入。');
  }
  return documentWith(keepNewest(lists, metadataLimitBytes - rest));
}

function sizeOf(document: unknown): number {
  return Buffer.byteLength(json(document));
}

/** The end of every list, as long as all of them together may take up so many bytes. */
function keepNewest(lists: Lists, bytes: number): Lists {
  const all = Object.values(lists);
  const longest = Math.max(0, ...all.map(({ length }) => length));
  let kept = 0;
  for (let left = bytes; kept < longest; kept++) {
    const items = all.flatMap((list) => (kept < list.length ? [list.at(-1 - kept)] : []));
    left -= sizeOf([[[items]]]); // indented as deep as it will stand
    if (left < 0) break;
  }
  const keep = (list: readonly unknown[]) => list.slice(Math.max(0, list.length - kept));
  return Object.fromEntries(Object.entries(lists).map(([name, list]) => [name, keep(list)]));
}
