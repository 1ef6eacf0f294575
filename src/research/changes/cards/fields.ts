import { failure } from '#base/failure';
import { isText } from '#core/record-values';
import { stripUndefined } from '#research/records/documents';
import { extensionOf } from '#research/records/projection/extension';
import type { NextStep } from '#view/projected-record';
import type { CardBody, JsonObject } from '#yarex4/types';
import { normalizeCardNext } from './next-steps.ts';
import type { Card } from './status.ts';

/** What a caller sets of a card; an empty value deletes the field. */
export interface CardFields extends PlainFields {
  /** Whether the experiment is one that the sources report, not one of ours. */
  readonly ranElsewhere?: boolean;
  readonly category?: string | false | null;
  readonly next?: readonly NextStep[] | '' | null;
  /** Can be replaced, but not deleted. */
  readonly chart?: JsonObject | null;
}

const plainFields = [
  'title',
  'content',
  'importance',
  'role',
  'status',
  'inferred',
  'scope',
] as const;

type PlainFields = {
  readonly [Name in (typeof plainFields)[number]]?: CardBody[Name] | '' | null;
};

/** The body of a card once these fields are set. */
export function setFields(
  previous: Partial<CardBody>,
  fields: CardFields,
  { byAgent }: { byAgent: boolean },
): Card['body'] {
  const body = { ...previous, ...readPlain(fields) };
  const { title, content, importance = 3, role } = body;
  if (!isText(title) || !isText(content)) {
    throw failure('E_INPUT', '卡片标题与内容不能为空。');
  }
  if (![1, 2, 3, 4, 5].includes(importance)) {
    throw failure('E_INPUT', '重要级需要是 1～5 的整数。');
  }
  const own = extensionOf(previous, 'sylvent.card');
  const { category = own.category, chart, ranElsewhere } = fields;
  const next = readNext(fields) ?? { titles: previous.next, kinds: own.nextKinds };
  return stripUndefined({
    ...body,
    next: next.titles,
    reportedExperiment: readReported(previous, { role, ranElsewhere, byAgent }),
    extensions: keepMembers({
      ...previous.extensions,
      'sylvent.card': keepMembers({
        ...own,
        category: category || undefined,
        nextKinds: next.kinds,
        chart: chart ?? own.chart,
      }),
    }),
  }) as Card['body'];
}

function readPlain(fields: PlainFields): Partial<CardBody> {
  const given = plainFields.filter((name) => fields[name] !== undefined);
  return Object.fromEntries(
    given.map((name) => [name, fields[name] === '' ? undefined : (fields[name] ?? undefined)]),
  );
}

/** Null when the next steps are to stay as they are. */
function readNext({ next }: CardFields): { titles?: string[]; kinds?: string[] } | null {
  if (next === undefined) return null;
  return !next || next.length === 0 ? {} : normalizeCardNext(next);
}

/** An agent may not make a reported experiment look like one of ours. */
function readReported(
  { reportedExperiment }: Partial<CardBody>,
  { role, ranElsewhere, byAgent }: { role?: string; ranElsewhere?: boolean; byAgent: boolean },
): true | undefined {
  const isExperiment = role === 'experiment';
  const isReported = ranElsewhere ?? (reportedExperiment && isExperiment);
  if (byAgent && reportedExperiment && !(isReported && isExperiment)) {
    throw failure(
      'E_INPUT',
      '来源实验卡片保持来源实验：要在本项目重跑，用 create_experiment 拟方案（cardId 指向这张卡片，按来源照搬时 fromSource: true），不改写卡片。',
    );
  }
  if (isReported && !isExperiment) {
    throw failure('E_INPUT', '来源中做过的实验只用于 role 为 experiment 的卡片。');
  }
  return isReported || undefined;
}

function keepMembers(members: object): object | undefined {
  const kept = stripUndefined(members);
  return Object.keys(kept).length > 0 ? kept : undefined;
}
