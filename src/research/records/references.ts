import { isDeepStrictEqual } from 'node:util';
import { failure } from '#base/failure';
import { userQuote } from '#research/changes/user-quote';
import type { ResearchRoom } from '#research/research-room';
import type { CiteLocator } from '#view/projected-record';
import { isType, type Reference, type YarexRecord } from '#yarex4/types';
import { freeKey } from './documents.ts';
import { placeAt } from './locators.ts';
import { assertNoCycle } from './references/cycle.ts';

/** What a card rests on or mentions, as pages and agents name it. */
export interface ReferenceInput {
  readonly id?: string;
  /** A user's own words, in place of an id. */
  readonly said?: string;
  /** `mention`; every other role follows from what is cited. */
  readonly as?: string;
  readonly locator?: CiteLocator;
  readonly key?: string;
}

interface Card {
  /** Its id, unless it is new. */
  readonly self?: string;
  readonly role?: string;
  /** The references of the version that is revised. */
  readonly kept?: readonly Reference[];
}

type Room = Pick<ResearchRoom, 'native' | 'nativeTarget' | 'read' | 'context'> &
  Parameters<typeof userQuote>[0];

/** The references that a card stores for what it cites. */
export async function buildReferences(
  room: Room,
  input: readonly ReferenceInput[],
  card: Card = {},
): Promise<Reference[]> {
  if (!Array.isArray(input)) throw failure('E_INPUT', 'refs 需要是数组。');
  const { kept = [] } = card;
  const refs: Reference[] = [];
  for (const item of input as readonly unknown[]) {
    const { id = '', said, key, ...how } = Object(item) as ReferenceInput;
    const cited = said ? await userQuote(room, said) : id;
    const reference = await cite(room, cited, { ...how, card });
    refs.push({ key: key || findKey(reference, { refs, kept }), ...reference });
  }
  return refs;
}

/** The key that it had before: the text may link to it, and would claim something else with another. */
function findKey(
  { rel, target }: Omit<Reference, 'key'>,
  { refs, kept }: { refs: readonly Reference[]; kept: readonly Reference[] },
): string {
  const used = new Set(refs.map(({ key }) => key));
  const before = kept.find(
    (old) => old.rel === rel && isDeepStrictEqual(old.target, target) && !used.has(old.key),
  );
  return before?.key ?? freeKey('ref', refs, { kept });
}

async function cite(
  room: Room,
  id: string,
  { as, locator, card }: Pick<ReferenceInput, 'as' | 'locator'> & { card: Card },
): Promise<Omit<Reference, 'key'>> {
  const record = await room.native(id);
  assertCitable(record, card);
  const rel = as === 'mention' && !isPlan(record, card) ? as : (roles[record.type] ?? 'basis');
  if (rel === 'source' && locator?.quote) {
    await checkQuote(room, id, { quote: locator.quote, locator });
  }
  if (card.self && rel !== 'mention' && rel !== 'related') {
    await assertNoCycle(room, { basis: id, card: card.self });
  }
  // A plan is cited as it stands, but one that was removed only has versions.
  const current = rel === 'related' && room.context.records.has(record.id);
  const target = await room.nativeTarget(id, { current });
  return { rel, target, ...placeAt(locator) };
}

/** What each type of thing is to the card that cites it; any other is a `basis`. */
const roles: { readonly [type: string]: string | undefined } = {
  material: 'source',
  execution: 'evidence',
  observation: 'evidence',
  task: 'related',
};

function assertCitable(record: YarexRecord, card: Card): void {
  const { id, type, refs } = record;
  if (id === card.self) throw failure('E_INPUT', '卡片不能以自身为依据。');
  if (type === 'material' && refs.some(({ rel }) => rel === 'derived-from')) {
    throw failure('E_INPUT', '阅读副本不能直接作为出处，请引用它的原件材料。');
  }
  const isKept = card.kept?.some(
    ({ rel, target }) => rel === 'related' && target.kind === 'record' && target.id === id,
  );
  if (isPlan(record, card) && !isKept) {
    throw failure(
      'E_INPUT',
      '实验卡片的 refs 不挂任务书：建任务书时用 create_experiment 的 cardId 指向这张卡片，卡片本身不用修订。',
    );
  }
}

/** Whether a card of an experiment cites what is to be done in it. */
function isPlan({ type }: YarexRecord, { role }: Card): boolean {
  return type === 'task' && role === 'experiment';
}

/** Refuses a passage that is not in the material; one that nobody can look up passes. */
export async function checkQuote(
  room: Pick<ResearchRoom, 'native' | 'read'>,
  id: string,
  { quote, locator = {} }: { quote: string; locator?: CiteLocator },
): Promise<void> {
  const record = await room.native(id);
  if (isType(record, 'material') && record.body.directory && !locator.path) {
    throw failure('E_INPUT', '引用目录材料的原文时，请指定 locator.path。');
  }
  if ((await room.read((view) => view.quoteState(id, quote, locator))) === 'missing') {
    throw failure(
      'E_INPUT',
      '原文片段在所引用版本的材料里找不到，请逐字摘录或改用章节、页码定位。',
    );
  }
}
