/*
 * Talks with an app server over its standard streams, one JSON message a line, and collects the
 * models that it lists. The order matters: `initialize` has to be answered before anything else is
 * sent, and the sign-in is renewed before the list is asked for. All questions share one line
 * reader and one counter, so each must be answered before the next is put. Output that ends early
 * gives an empty answer, and that leads to an empty list.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { clientInfo } from '#agent/codex/client-info';
import { splitLines } from '#base/split-lines';
import { isModelName } from '#rules/models/model-names';
import { type CatalogModel, toCatalogModel } from './catalog-model.ts';

type Codex = Pick<ChildProcessWithoutNullStreams, 'stdin' | 'stdout'>;

/** All models that an app server lists, which ends afterwards. */
export async function askForModels(
  codex: Codex,
  { renewSignIn }: { readonly renewSignIn: boolean },
): Promise<CatalogModel[]> {
  const ask = createAsk(codex);
  try {
    const { result } = await ask('initialize', { clientInfo });
    if (!result) return [];
    send(codex, { method: 'initialized' });
    if (renewSignIn) await ask('getAuthStatus', { includeToken: false, refreshToken: true });
    return await readPages(ask);
  } finally {
    // This also runs after an early return or an error, since the server waits for the end of its
    // input before it ends.
    codex.stdin.end();
    codex.stdout.destroy();
  }
}

type Ask = (method: string, params: object) => Promise<{ readonly result?: unknown }>;

/** One question at a time; what answers none of them is passed over. */
function createAsk(codex: Codex): Ask {
  const lines = splitLines(codex.stdout);
  let id = -1;
  return async (method, params) => {
    send(codex, { id: ++id, method, params });
    for (;;) {
      const { done, value } = await lines.next();
      if (done) return {};
      const answer = parse(value);
      // Notices and answers with another id are dropped here, and the loop reads on until the id
      // matches or the output ends.
      if (answer.id === id) return answer;
    }
  };
}

function send({ stdin }: Codex, message: object): void {
  stdin.write(`${JSON.stringify(message)}\n`);
}

function parse(line: string) {
  try {
    // Object() turns a bare `null` into an empty object, so that reading its id does not throw.
    return Object(JSON.parse(line));
  } catch {
    return {};
  }
}

/** Half a list would pass for the whole: without its end there are no models. */
async function readPages(ask: Ask): Promise<CatalogModel[]> {
  const models = new Map<string, CatalogModel>();
  const cursors = new Set<unknown>();
  // The first cursor is undefined, which JSON leaves out. If the server answers `p2` twice in a
  // row, the second `p2` is already in the set, so the loop stops and the result is empty.
  for (let cursor: unknown; !cursors.has(cursor); ) {
    cursors.add(cursor);
    const { result } = await ask('model/list', { includeHidden: false, cursor });
    const { data, nextCursor } = Object(result);
    if (!Array.isArray(data)) return [];
    // A slug that comes again on a later page replaces the model but keeps its first place in the
    // order.
    for (const model of data.flatMap(toModel)) models.set(model.slug, model);
    if (!nextCursor) return [...models.values()];
    cursor = nextCursor;
  }
  return [];
}

function toModel(listed: unknown): CatalogModel[] {
  const { model: slug, hidden, isDefault, ...told } = Object(listed);
  if (hidden || !isModelName(slug)) return [];
  return [
    toCatalogModel({
      slug,
      name: told.displayName,
      description: told.description,
      levels: told.supportedReasoningEfforts,
      defaultEffort: told.defaultReasoningEffort,
      isDefault: isDefault === true,
    }),
  ];
}
