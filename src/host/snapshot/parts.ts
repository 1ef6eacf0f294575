/*
 * Reads the board, experiments, chat and workspace of a project and writes each as a part: JSON
 * texts by name, with one tag for all of them. Runs and the board's objects pass through writers
 * that live as long as the module and remember texts by object identity, so an object that comes
 * back unchanged is not written again. A service that is `null` gives empty lists or objects.
 */
import type { ConversationEntry, ProjectBoard } from '#api/state';
import { byteOrder } from '#base/byte-order';
import { readBoard } from '#host/board';
import type { ExternalChatView, ProjectSpace } from '#host/services';
import { briefRun } from '#rules/presentation/run-briefs';
import { isActiveRun, type RunView } from '#rules/presentation/run-view';
import { type JsonText, jsonList, jsonObject, jsonText } from './json-text.ts';
import { createListWriter } from './list-writer.ts';

/** A part of the state that pages keep until its tag changes. */
export interface Part {
  readonly tag: string;
  readonly fields: Readonly<Record<string, JsonText>>;
}

/**
 * Serves both chat runs and experiment attempts. An active run is written anew each time, since a
 * kept text would hide its progress.
 */
const writeRuns = createListWriter<RunView>(briefRun, (run) => !isActiveRun(run));
/**
 * Everything counts as final here, so a changed entry has to arrive as a new object; one altered
 * in place would keep its old text.
 */
const writeObjects = createListWriter((object: object) => object);

const boards = new WeakMap<ProjectBoard['nodes'], { board: ProjectBoard; part: Part }>();

export async function readBoardPart(space: ProjectSpace): Promise<Part> {
  const board = await readBoard(space);
  const before = boards.get(board.nodes);
  // The same `nodes` array alone is not enough, as another member may have been replaced.
  if (before && isSame(board, before.board)) return before.part;
  const part = await writeBoard(board);
  boards.set(board.nodes, { board, part });
  return part;
}

function isSame(board: ProjectBoard, before: ProjectBoard): boolean {
  // Names from both sides, so that a member which has gone counts as a change too. Values are
  // compared by identity, `view` included: a new view gives a new part, but with the same tag.
  const names = Object.keys({ ...board, ...before }) as (keyof ProjectBoard)[];
  return names.every((name) => board[name] === before[name]);
}

/** Where somebody looks is no change of the board: every open page has that of its own. */
async function writeBoard({ view, viewSaved, ...board }: ProjectBoard): Promise<Part> {
  const lists: Record<string, JsonText> = {};
  const others: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(board)) {
    if (Array.isArray(value)) lists[name] = await writeObjects(value);
    else others[name] = value;
  }
  // The lists are written once and used twice: without the view for the tag, with it for what is
  // sent.
  return {
    tag: jsonObject(others, lists).tag,
    fields: { board: jsonObject({ ...others, view, viewSaved }, lists) },
  };
}

export async function readExperiments({ executions, conversation }: ProjectSpace): Promise<Part> {
  const experiments = (await executions?.list({ includeArchived: true })) ?? [];
  const runs = await conversation?.sourceOf(experiments.map(({ id }) => id));
  const texts: JsonText[] = [];
  for (const { attempts, ...experiment } of experiments) {
    // Without a known run the value is `undefined`, which JSON leaves out.
    const discussed = { ...experiment, discussionRunId: runs?.get(experiment.id) };
    texts.push(jsonObject(discussed, { attempts: await writeRuns(attempts) }));
  }
  return createPart({ experiments: jsonList(texts) });
}

export async function readChat(
  { conversation, conversationMeta }: ProjectSpace,
  external: ExternalChatView | undefined,
): Promise<Part> {
  const { conversations: linked = [], links = {}, error = null } = external ?? {};
  const own = (await conversation?.conversations()) ?? [];
  const all = [...own, ...linked].sort(latestFirst);
  return createPart({
    runs: await writeRuns((await conversation?.runs()) ?? []),
    conversations: jsonText(conversationMeta?.apply(all) ?? all),
    goals: jsonText((await conversation?.goals()) ?? {}),
    externalChat: jsonText({ links, error }),
  });
}

function latestFirst(a: ConversationEntry, b: ConversationEntry): number {
  // Swapping the arguments puts the greater text first: '9' comes before '5'. This is the order of
  // time only while all entries write their times in the same format.
  return byteOrder(b.updatedAt, a.updatedAt);
}

export async function readWorkspace({ workspaceFiles }: ProjectSpace): Promise<Part> {
  return createPart({
    workspaceFolders: jsonText(workspaceFiles?.roots() ?? []),
    workspaceFiles: jsonText(workspaceFiles?.files() ?? []),
  });
}

function createPart(fields: Readonly<Record<string, JsonText>>): Part {
  // Digests the names and tags of the fields rather than their full texts, so large texts cost
  // little here.
  return { tag: jsonObject({}, fields).tag, fields };
}
