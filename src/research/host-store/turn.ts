/*
 * Adds the answer to a waiting turn and reads a stored answer back as a record. Writing finds the
 * request through its cite, condenses the transcript, moves long parts and charts into files and
 * returns the completed turn together with its updated conversation. A temporary turn gets no
 * files and comes back as temporaryTurn. Reading leaves the long parts out, to be fetched
 * separately when they are wanted.
 */
import { failure } from '#base/failure';
import { actorFromLegacyAuthor, legacyAuthorFromActor } from '#research/records/authors';
import type { Cite } from '#view/projected-record';
import { turnIdPattern } from '#yarex4/format';
import type { Actor, FileTarget, Turn } from '#yarex4/types';
import {
  type ChangedFile,
  changedFile,
  keepChanges,
  type StoredChange,
  storedChange,
} from './changed-files.ts';
import { type Chart, keepCharts, type StoredChart } from './charts.ts';
import { type CompactTranscript, compactTranscriptView } from './compact-transcript.ts';
import {
  type ConversationWrite,
  conversationOf,
  findTurn,
  type RecordToWrite,
  type WritingRoom,
} from './conversation-write.ts';
import { DocumentFiles } from './document-files.ts';
import { filledMembers } from './filled-members.ts';
import { type HostBody, type HostRecord, sylvent } from './host-record.ts';
import { turnRecordId } from './record-ids.ts';
import { type LoggedTurn, readTranscript, type SubRun } from './turn-transcript.ts';

/**
 * The members from LoggedTurn are what readTranscript works on: the same body is handed to it
 * whole.
 */
interface TurnBody extends HostBody, LoggedTurn {
  readonly status?: string;
  readonly reply?: string;
  readonly finishedAt?: string;
  readonly files?: readonly ChangedFile[];
  readonly charts?: readonly Chart[];
  readonly paperImports?: readonly PaperImport[];
}

/** The members of a stored answer that are read here. */
export interface StoredResponse {
  readonly author?: Actor;
  readonly finishedAt?: string;
  /**
   * Ids gathered from the 'sylvent.wrote' cites, a cite with several records being flattened;
   * turnOf makes one cite of each again.
   */
  readonly wrote?: readonly string[];
  readonly files?: readonly StoredChange[];
  readonly charts?: readonly StoredChart[];
  /** The whole reply, where the document has only its beginning. */
  readonly replyFile?: FileTarget;
  readonly timeline?: CompactTranscript | null;
}

interface PaperImport {
  readonly missing?: readonly unknown[];
  readonly gaps?: readonly unknown[];
}

/** Answers a message. */
export async function writeTurn(
  room: WritingRoom,
  { author, time, cites, body }: RecordToWrite<TurnBody>,
): Promise<ConversationWrite> {
  const request = findRequest(room, cites);
  const id = turnRecordId(request.id);
  // The result holds the id alone, so there is nothing to write and the first answer stands.
  if (request.response) return { id }; // whoever answers again did not learn that it was kept
  // The request's refs are handed over because files.refs later takes the place of the turn's refs
  // as a whole.
  const files = room.temporary.has(request.id) ? null : new DocumentFiles(room, request.refs);
  const finishedAt = body.finishedAt || time;
  const timeline = compactTranscriptView(await readTranscript(body, room));
  // Without files, charts and reply stay whole in the turn itself; the changed files are brought
  // into their stored form either way.
  const kept = files
    ? await keepInWorkspace(room, { id: request.id, files, body })
    : { charts: body.charts, files: body.files?.map(storedChange), reply: body.reply };
  // keepInWorkspace has to be done by now, as files.refs is read here. A status outside the known
  // four becomes 'completed'. finishedAt and timeline stand after the spreads, so nothing copied
  // from the body can replace them.
  const turn: Turn = {
    ...request,
    response: {
      status: statuses.find((each) => each === body.status) ?? 'completed',
      author: actorFromLegacyAuthor(author, { defaultKind: 'agent' }),
      ...filledMembers(body, responseMembers),
      ...filledMembers({
        ...kept,
        wrote: cites.flatMap((cite) => (cite.as === 'sylvent.wrote' ? (cite.record ?? []) : [])),
        subagents: body.subagents?.map(storedSubagent),
        paperImports: body.paperImports?.map(storedImport),
      }),
      finishedAt,
      timeline,
    },
    refs: files?.refs,
  };
  if (!files) return { id, temporaryTurn: turn };
  // The conversation is written along with the turn so that its updatedAt moves to the time at
  // which the answer ended.
  const { conversation, createdAt } = request;
  const meta = conversationOf(room.conversations, { id: conversation, createdAt });
  return {
    id,
    message: '保存对话轮次',
    turn,
    conversation: { ...meta, updatedAt: finishedAt },
  };
}

function findRequest({ temporary, conversations }: WritingRoom, cites: readonly Cite[]): Turn {
  // A missing cite ends in the same error as an id of the wrong form. A well-formed id is looked
  // up among the temporary turns first, then in the conversations.
  const id = cites.find((cite) => cite.as === 'sylvent.request')?.record ?? '';
  if (!turnIdPattern.test(id)) throw failure('E_INPUT', '轮次缺少关联的请求消息编号。');
  const turn = temporary.get(id) ?? findTurn(conversations, id);
  if (!turn) throw failure('E_INPUT', `找不到待收尾的请求消息：${id}`);
  return turn;
}

const statuses = ['completed', 'failed', 'cancelled', 'interrupted'] as const;

/**
 * The body's members that are copied unchanged where they are filled. Others are handled by name
 * in writeTurn or are not stored.
 */
const responseMembers = [
  'choices',
  'error',
  'warnings',
  'stopReason',
  'modelDiagnostic',
  'mineruChoice',
  'startedAt',
  'suspendedMs',
  'usage',
  'chatMetrics',
  'billing',
  'invocation',
  'runner',
  'sessionThreadId',
  'messagePhases',
  'remoteTaskId',
  'remoteExecutor',
  'recordChanges',
  'paperProgress',
  'paperTask',
  'paperSummaryRuns',
  'paperCorrectionRuns',
  'chartRuns',
  'manuscriptRuns',
  'graphInput',
  'log',
  'rawLog',
  'stderr',
  'prompt',
];

/**
 * Status and other members are not carried over; log is the digest by which the run's log can be
 * found again.
 */
function storedSubagent({ thread, path, at, codename, log }: SubRun) {
  return { thread, path, at, codename, log };
}

/**
 * Both lists are cut to their first 50 entries, so 80 missing ones leave 50 behind; the other
 * members pass unchanged.
 */
function storedImport({ missing = [], gaps = [], ...report }: PaperImport): PaperImport {
  return { ...report, missing: missing.slice(0, 50), gaps: gaps.slice(0, 50) };
}

/** What is too long for the document, and the charts, which people look for as files. */
async function keepInWorkspace(
  { conversations }: WritingRoom,
  { id, files, body }: { id: string; files: DocumentFiles; body: TurnBody },
): Promise<object> {
  // This is the request's id, not the hashed record id. The message's text file uses the same 12
  // characters, so request and reply lie side by side under one prefix.
  const short = id.slice(0, 12);
  // Charts, changes and reply go through one DocumentFiles in turn, and writeTurn takes the refs
  // from it afterwards.
  const charts = await keepCharts(body.charts ?? [], { files, conversations });
  const changes = await keepChanges(body.files?.map(storedChange) ?? [], {
    files,
    path: `uploads/.internal/history/${short}-files.json`,
  });
  const { text: reply, file: replyFile } = await files.keepText(body.reply ?? '', {
    path: `uploads/.internal/messages/${short}-reply.md`,
    mediaType: 'text/markdown',
    key: 'reply-',
    rel: 'output',
  });
  return { charts, files: changes, reply, replyFile };
}

/** The record that a stored answer is read as, without its long parts. */
export function turnOf({ id, createdAt, response }: Turn): HostRecord | null {
  // An unanswered turn has no answer record; the index drops the null and shows the message alone.
  if (!response) return null;
  // withLongParts adds the whole reply, the charts and the timeline again for a reader who needs
  // them.
  const { author, replyFile: _, charts: __, timeline: ___, ...said } = response as StoredResponse;
  const { finishedAt = createdAt, wrote = [], files } = said;
  // The id is hashed from the turn's id just as in writeTurn, so the id returned at writing is the
  // one found at reading. The cite of the request leads back to the message, whose id is the
  // turn's own.
  return {
    id: turnRecordId(id),
    type: 'sylvent.turn',
    author: legacyAuthorFromActor(author, { fallback: sylvent }),
    time: finishedAt,
    cites: [
      { as: 'sylvent.request', record: id },
      ...wrote.map((record) => ({ as: 'sylvent.wrote', record })),
    ],
    body: { ...said, ...(files && { files: files.map(changedFile) }) },
  };
}
