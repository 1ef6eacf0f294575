import { sha256 } from '#system/digest';
import { writeBreak } from './conversation-break.ts';
import { writeTitle } from './conversation-title.ts';
import type { ConversationWrite, RecordToWrite, WritingRoom } from './conversation-write.ts';
import { writeMessage } from './message.ts';
import { writePaperWork } from './paper-work.ts';
import { writeTurn } from './turn.ts';

/** `never`: each takes the body of its own type, which the conversation engine answers for. */
export type Writer = (
  room: WritingRoom,
  record: RecordToWrite<never>,
) => ConversationWrite | Promise<ConversationWrite>;

/** What becomes of a record, by its type. */
export const writers: ReadonlyMap<string, Writer> = new Map<string, Writer>([
  ['sylvent.conversation-break', writeBreak],
  ['sylvent.conversation-title', writeTitle],
  ['sylvent.message', writeMessage],
  ['sylvent.turn', writeTurn],
  ['sylvent.paper-work', writePaperWork],
  ['sylvent.mineru-choice', identifyChoice],
]);

/** Its turn keeps the choice; older conversations had a record for it. */
function identifyChoice(_: WritingRoom, { id, body }: RecordToWrite): ConversationWrite {
  return { id: id || sha256(`mineru:${JSON.stringify(body)}`) };
}
