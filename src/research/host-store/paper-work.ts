import type { ConversationMeta, JsonObject } from '#yarex4/types';
import {
  type ConversationWrite,
  conversationOf,
  findTurn,
  type RecordToWrite,
  type WritingRoom,
} from './conversation-write.ts';
import { type HostRecord, sylvent } from './host-record.ts';
import { paperWorkRecordId } from './record-ids.ts';

/** How far a task on papers has come, of which the conversation engine knows the rest. */
interface PaperWork extends JsonObject {
  readonly taskId?: string;
  readonly sequence?: number;
  /** The message of the turn that got this far. */
  readonly runId?: string;
}

/** Notes how far a task has come, for a later turn to go on from there. */
export function writePaperWork(
  { conversations }: Pick<WritingRoom, 'conversations'>,
  { cites, time, body }: RecordToWrite<PaperWork>,
): ConversationWrite {
  const request = cites.find((cite) => cite.as === 'sylvent.request')?.record ?? body.runId;
  const id = (request && findTurn(conversations, request)?.conversation) || 'start';
  const meta = conversationOf(conversations, { id, createdAt: time });
  const others = (meta.paperWorks ?? []).filter((work) => !isSameStep(work, body));
  const paperWorks = [...others, body].slice(-100);
  return {
    id: idOf(id, { work: body, index: paperWorks.length - 1 }),
    message: '更新论文整理进度',
    conversation: { ...meta, paperWorks },
  };
}

function isSameStep(a: PaperWork, b: PaperWork): boolean {
  return a.taskId === b.taskId && (a.sequence ?? 0) === (b.sequence ?? 0);
}

function idOf(conversation: string, { work, index }: { work: PaperWork; index: number }): string {
  const { taskId, sequence = index } = work;
  return paperWorkRecordId(conversation, { taskId, sequence });
}

export function paperWorksOf(meta: ConversationMeta): HostRecord[] {
  const works: readonly PaperWork[] = meta.paperWorks ?? [];
  return works.flatMap((work, index) =>
    work.taskId
      ? {
          id: idOf(meta.id, { work, index }),
          type: 'sylvent.paper-work',
          author: sylvent,
          time: meta.updatedAt ?? meta.createdAt,
          cites: work.runId ? [{ as: 'sylvent.request', record: work.runId }] : [],
          body: work,
        }
      : [],
  );
}
