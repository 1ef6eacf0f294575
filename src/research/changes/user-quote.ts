/*
 * Turns words that a user said into a material record and returns its id. The words are first
 * looked up among the user's messages, which also yields the speaker and the time. A record that
 * holds the same text from the same speaker is then reused; otherwise the text is archived as a
 * file and a new record saved. The search goes by normalized text, while the reuse goes by the
 * digest of the trimmed text.
 */
import { failure } from '#base/failure';
import { archive } from '#research/files/archive';
import type { HostRecord, MessageBody, YarexHostStore } from '#research/host-store';
import { newRecord } from '#research/records/new-record';
import type { ResearchRoom } from '#research/research-room';
import { sha256 } from '#system/digest';
import { normalized } from '#view/content';
import { isType, type YarexRecord } from '#yarex4/types';

type Room = Pick<ResearchRoom, 'context' | 'objects' | 'saveRecord'> & {
  readonly repository: Pick<YarexHostStore, 'messages' | 'read'>;
};

/** The material that holds a user's own words. They have to stand in a message of his. */
export async function userQuote(room: Room, words: string): Promise<string> {
  const quote = String(words).trim();
  // Text that normalizes to nothing would be contained in any message, so it is refused before the
  // search. The length is taken after trimming: 1000 passes, 1001 fails.
  if (!normalized(quote) || quote.length > 1000) {
    throw failure('E_INPUT', '用户原话需要 1～1000 字。');
  }
  const { author, time } = await findMessage(room, quote);
  const speaker = author.name;
  const hash = sha256(quote);
  // The same passage quoted with other spacing inside has another hash, and so gets a record of
  // its own.
  const known = room.context.records
    .values()
    .find((record) => isQuote(record, { speaker, digest: `sha256:${hash}` }));
  if (known) return known.id;
  // The shortened hash only names the file; `isQuote` compares the whole digest.
  const preferredPath = `materials/.quotes/quote-${hash.slice(0, 12)}.txt`;
  const target = await archive(room, Buffer.from(quote), { preferredPath });
  const material = newRecord('material', {
    refs: [{ key: 'content', rel: 'content', target }],
    body: {
      title: `${speaker}的原话`,
      content: 'content',
      origin: {
        kind: 'user-statement',
        description: '经宿主核对的用户原话',
        speaker,
        reportedAt: time,
      },
    },
  });
  return (await room.saveRecord(material, { author })).id;
}

/** The last message of a user that holds the words, however they are spaced. */
async function findMessage({ repository }: Room, quote: string): Promise<HostRecord<MessageBody>> {
  const wanted = normalized(quote);
  // Newest first: words that a user repeated get the time of the latest message.
  for (const { id, body } of repository.messages().toReversed()) {
    if (body.role !== 'user') continue;
    const message = (await repository.read(id)) as HostRecord<MessageBody>; // also if it is long
    if (normalized(message.body.text).includes(wanted)) return message;
  }
  throw failure('E_INPUT', '这段原话不在用户的发言里，未写入研究。');
}

function isQuote(
  record: YarexRecord,
  { speaker, digest }: { speaker: string; digest: string },
): boolean {
  return (
    isType(record, 'material') &&
    record.body.origin?.kind === 'user-statement' &&
    record.body.origin.speaker === speaker &&
    record.refs.some(({ target }) => target.kind === 'file' && target.digest === digest)
  );
}
