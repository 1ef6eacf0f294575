/*
 * Tests what the check says of citations that point to a commit or to an older version of a
 * record. Two tables pair a way to prepare the example research with the expected issues and the
 * dimensions that should differ from it, and one loop runs them by letting a new card cite the
 * prepared target. Separate tests cover citations shared by several records, a second research and
 * the limit on citations. Each test builds its own research, so that it can spoil pins and records
 * at will.
 */
import { describe, expect, test } from 'vitest';
import { pinName } from '#yarex4/format';
import type { Dimension, Target, Verdict } from '#yarex4/types';
import {
  currentOf,
  fileOf,
  idOf,
  MemoryResearch,
  type References,
  recordOf,
  revisionOf,
  wholeResearch,
} from './fixture.ts';

/** A target for a new card to cite, and what the check then has to say. */
type Case = [
  name: string,
  prepare: (research: MemoryResearch) => Target,
  issues: string[],
  dimensions?: { [Name in Dimension]?: Verdict },
];

const doubt = { history: 'unknown', provenance: 'unknown' } as const;
/**
 * In both cases the cited version cannot be used, which leaves provenance open. They differ in
 * whether the history is merely out of reach or unreadable here, or contradicts the citation.
 */
const refuted = { history: 'fail', provenance: 'unknown' } as const;

/** Commits a record that no current check would let pass, and cites it. */
function citeRecord(research: MemoryResearch, type: string, body: object, refs?: References) {
  research.put(recordOf(10, type, body, refs));
  research.commit();
  // Deleted after the commit, so that only the history still holds it and the issues come from the
  // citation, not from the check of current records.
  research.records.delete(idOf(10));
  return research.cite(10);
}

const text = { title: '卡片', content: '' };
/**
 * The example has five commits, so this is the revision that the next commit will get. Until a
 * case commits, it names one that is not here.
 */
const latest = revisionOf(6);
const inPlace = (revision = latest) =>
  fileOf(1, { locations: [{ kind: 'git', revision, path: 'a.csv' }] });

/**
 * Record 7 is in none of the five commits of the example, which is why most cases commit before
 * they cite it. Revision 1 holds just records 1 and 2, so citing record 7 from there finds
 * nothing.
 */
const commits: Case[] = [
  ['that is pinned', (research) => research.cite(7, research.commit()), []],
  [
    'without a pin',
    (research) => research.cite(7, research.commit({ pinned: false })),
    ['W_PIN_MISSING 固定引用的提交缺少保留标签。'],
    { history: 'unknown' },
  ],
  [
    'whose pin keeps another one',
    (research) => {
      // The pin keeps its name but now holds forty ones, which the name does not end with. A pin
      // that is there with the wrong value is an error, whereas one that is missing gives a
      // warning.
      research.pins.set(pinName(research.commit()), '1'.repeat(40));
      return research.cite(7);
    },
    [`E_PIN_TARGET 保留标签目标不符：${latest}`],
    refuted,
  ],
  [
    'that is not here',
    (research) => research.cite(7, latest),
    ['U_HISTORY 尚未取得或接收固定引用所属的仓库历史。'],
    doubt,
  ],
  [
    'of another research than it says',
    (research) => ({ ...research.cite(7, research.commit()), repository: idOf(99) }),
    ['E_REPOSITORY_ID 固定引用的目标提交属于另一仓库。'],
    refuted,
  ],
  [
    'that does not have the record',
    (research) => research.cite(7, revisionOf(1)),
    ['E_REF_KEY 目标提交中没有所引用的对象。'],
    refuted,
  ],
  [
    'in which a file lies',
    (research) => {
      // This becomes revision 6, the one that `inPlace` points to by default.
      research.commit({ pinned: false });
      return inPlace();
    },
    ['W_PIN_MISSING 原位文件所在提交缺少保留标签。'],
    { history: 'unknown' },
  ],
  [
    'in which a file is said to lie, but that is not here',
    () => inPlace(),
    [`U_HISTORY 尚未取得提交：${latest}`],
    { history: 'unknown' },
  ],
];

const versions: Case[] = [
  [
    'that changed since',
    (research) => {
      // Revision 4 is the first that holds the observation, and the assessment already cites it
      // from there. While the record is unchanged nothing is reported; once its summary differs,
      // the issue appears, and just once for both citations.
      const old = research.cite(5, revisionOf(4)); // as the assessment does
      research.change(5, { summary: '快两倍' });
      return old;
    },
    ['U_EXTENSION 历史依据已核对格式和引用，完整科学语义尚未在当前上下文重新校验。'],
    { provenance: 'unknown' },
  ],
  [
    'in a newer format',
    (research) => {
      // Spreading makes a new object, since the version in a later format must not come from
      // altering a frozen record.
      research.put({ ...recordOf(10, 'card', text), format: 'yarex.record/5' });
      research.commit();
      research.records.delete(idOf(10));
      return research.cite(10);
    },
    ['U_FORMAT 当前目标是尚不支持的格式，不能解释其科学含义。'],
    doubt,
  ],
  [
    'that breaks the format',
    (research) => citeRecord(research, 'card', {}),
    ['E_FIELD YAREX 字段不合法。'],
    refuted,
  ],
  [
    'whose text links to a reference that it lacks',
    (research) => citeRecord(research, 'card', { title: '卡片', content: '[a](yarex:ref/a)' }),
    ['E_REF_KEY 历史对象正文链接没有对应引用。'],
    refuted,
  ],
  [
    'whose field names a reference of another role',
    (research) =>
      citeRecord(research, 'material', { title: '数据', content: 'a' }, { a: ['log', fileOf(1)] }),
    ['E_REF_KEY 历史对象字段未指向正确作用的引用：a'],
    refuted,
  ],
  [
    'that points to nothing in its commit',
    (research) => citeRecord(research, 'card', text, { a: ['mention', currentOf(11)] }),
    ['E_REF_KEY 历史对象引用的目标不存在。'],
    refuted,
  ],
  [
    'that names a card as its source',
    (research) => citeRecord(research, 'card', text, { a: ['source', research.cite(2)] }),
    ['E_REF_TYPE 历史引用作用与对象类型不符。'],
    refuted,
  ],
  [
    'that cites what is not here',
    (research) =>
      citeRecord(research, 'card', text, { a: ['mention', research.cite(2, revisionOf(9))] }),
    ['U_HISTORY 尚未取得或接收固定引用所属的仓库历史。'],
    doubt,
  ],
  [
    'with a file in a commit that no pin keeps',
    (research) => {
      // Takes revision 6, and `citeRecord` then makes the pinned revision 7. The cited version is
      // therefore kept, and the one warning concerns the commit of the file inside it.
      research.commit({ pinned: false });
      return citeRecord(research, 'card', text, { a: ['mention', inPlace()] });
    },
    ['W_PIN_MISSING 历史依据中的原位文件缺少保留标签。'],
    { history: 'unknown' },
  ],
];

describe.each([
  ['a commit', commits],
  ['a version of a record', versions],
])('citing %s', (_, cases) => {
  test.each(cases)('%s', async (_, prepare, expected, changed = {}) => {
    const research = wholeResearch();
    // Checked before the card is added, as the baseline: a case names just the dimensions that its
    // citation changes.
    const whole = await research.check();
    const refs: References = { a: ['mention', prepare(research)] };
    research.put(recordOf(12, 'card', text, refs));
    const { dimensions, issues } = await research.check();
    // Compares the full list in order, which also shows that the example adds no issues of its
    // own.
    expect(issues.map(({ code, message }) => `${code} ${message}`)).toEqual(expected);
    expect(dimensions).toEqual({ ...whole.dimensions, ...changed });
  });
});

test('what several records cite is reported once, and what it lacks with each of them', async () => {
  const research = wholeResearch();
  const unpinned = research.cite(7, research.commit({ pinned: false }));
  const missing = research.cite(7, revisionOf(9));
  for (const number of [12, 13]) {
    const refs: References = { a: ['mention', unpinned], b: ['mention', missing] };
    research.put(recordOf(number, 'card', text, refs));
  }
  const { issues, localDependencies } = await research.check();
  // The missing pin belongs to findings that both cards share, and these name no record. The
  // missing commit is a failure that is thrown anew for each card, so it is reported with both.
  expect(issues.map(({ code, record }) => [code, record])).toEqual([
    ['W_PIN_MISSING', undefined],
    ['U_HISTORY', idOf(12)],
    ['U_HISTORY', idOf(13)],
  ]);
  // Revisions 1 to 5 are cited within the example and 6 by the cards. An unpinned commit still
  // counts as a dependency, but revision 9, which does not exist, does not.
  expect(localDependencies).toEqual([1, 2, 3, 4, 5, 6].map(revisionOf));
});

test('another research is asked for what it has, and keeps its own commits', async () => {
  const research = wholeResearch();
  const other = new MemoryResearch(99);
  // The other research has no neighbours and cannot resolve this citation itself, so the check has
  // to fall back on the research that it started from.
  other.put(recordOf(7, 'card', text, { a: ['mention', research.cite(7, research.commit())] }));
  other.put(recordOf(8, 'task', { title: '别处', brief: '别处', purpose: 'explore', inputs: [] }));
  other.commit({ pinned: false });
  research.neighbours.set(other.id, other);
  const refs: References = { a: ['mention', other.cite(7)], b: ['task', other.cite(8)] };
  research.put(recordOf(12, 'card', text, refs));
  const { issues, localDependencies } = await research.check();
  // Records 7 and 8 are two citations, and examining each warns of their common unpinned commit.
  // The issue about the task appears although nothing changed, as a task of another research has
  // no current record here to compare with.
  expect(issues.map(({ code, record }) => [code, record])).toEqual([
    ['W_PIN_MISSING', undefined],
    ['U_EXTENSION', idOf(8)],
    ['W_PIN_MISSING', undefined],
  ]);
  // Revision 6 is reached through the card of the other research and belongs to this one. The
  // commit of the other, 99001, is left out.
  expect(localDependencies).toEqual([1, 2, 3, 4, 5, 6].map(revisionOf));
});

test('a check reads ten thousand citations, those of what is being written first', async () => {
  const research = new MemoryResearch();
  const count = 10_001;
  for (let number = 1; number <= count; number++) research.put(recordOf(number, 'card', text));
  research.commit();
  for (let number = 1; number <= count; number++) {
    // Each card cites its own committed version, so there are 10,001 different citations, one more
    // than the limit.
    research.put(recordOf(number, 'card', text, { a: ['mention', research.cite(number)] }));
  }
  const exhausted = async (writing: string[]) => {
    const { issues } = await research.check({ deep: false, writing: new Set(writing) });
    return issues.map(({ code, record }) => [code, record]);
  };
  expect(await exhausted([])).toEqual([['L_RESOURCE_LIMIT', idOf(count)]]);
  // The last record is now taken first and passes, so the one before it is left over when the
  // budget is spent.
  expect(await exhausted([idOf(count)])).toEqual([['L_RESOURCE_LIMIT', idOf(count - 1)]]);
});
