/*
 * Tests, for one record type after another, whether a record is borne out by what it points to.
 * Each row changes a whole research and names the one error that must follow, or none if the
 * change is allowed. Records cite fixed versions of each other, so a changed record has to be
 * cited again along the chain from execution to observation to assessment before the change can
 * reach the last of them. The final tests cover demands that hold only while an execution is being
 * written.
 */
import { describe, expect, test } from 'vitest';
import {
  currentOf,
  fileOf,
  idOf,
  type MemoryResearch,
  recordOf,
  revisionOf,
  wholeResearch,
} from './fixture.ts';

/** What becomes of a research that was whole, and the error that this is. */
type Case = [name: string, change: (research: MemoryResearch) => void, error?: string];

/**
 * `task` and `seen` are keys of references in the assessment, while `speed` is the id of a
 * criterion within the task.
 */
const use = { task: 'task', ids: ['speed'], observations: ['seen'], timing: 'preplanned' };

const material: Case[] = [
  [
    'whose files clash',
    (research) => {
      // `a` would have to be a file and, for `a/b`, also a folder.
      const entries = ['a', 'a/b'].map((path) => ({ path, file: 'table' }));
      const directory = { selection: '全部', entries };
      research.change(1, { content: null, directory }, { table: ['file', fileOf(1)] });
    },
    'E_PATH 文件与目录路径冲突：a/b',
  ],
  [
    'whose content is a log',
    (research) => research.change(1, {}, { table: ['log', fileOf(1)] }),
    'E_REF_KEY 字段引用没有正确作用：table',
  ],
];

const relation: Case[] = [
  [
    'of a relation',
    (research) => research.change(8, {}, { to: ['to', currentOf(8)] }),
    'E_REF_TYPE 关系不能以关系对象为端点。',
  ],
];

const task: Case[] = [
  [
    'that has one criterion twice',
    (research) => {
      // The list has two entries but one distinct id, and 1 < 2 is what `assertTask` objects to.
      const criterion = { id: 'speed', subject: 'claim', refutes: '更慢' };
      research.change(3, { criteria: [criterion, criterion] });
    },
    'E_REF_KEY 任务判据 ID 重复。',
  ],
];

const execution: Case[] = [
  [
    'that tests by no criteria',
    (research) => {
      research.change(3, { criteria: [] });
      // Without this the execution would go on citing the task version that still has its
      // criteria.
      research.recite(4, { task: 3 });
    },
    'E_PROVENANCE 正式检验必须采用非空判据。',
  ],
  [
    'that was not given all of its inputs',
    (research) => {
      const refs = { table: ['input', fileOf(8)], more: ['input', fileOf(9)] } as const;
      // The message names the inputs that were not handed over: `data`, a material, by title and
      // key, and `more`, a file, by its key. `table` was handed over and is not named.
      research.change(4, { inputs: ['data', 'table', 'more'] }, refs);
    },
    'E_PROVENANCE 直接执行的文件输入未完整展开到实际投放映射：数据（data）、more。',
  ],
  [
    'that was given what is no input of it',
    (research) => research.change(4, { inputs: ['data'] }),
    'E_PROVENANCE 实际投放文件没有包含在执行输入中。',
  ],
  [
    'that ended before it began',
    (research) => research.change(4, { endedAt: '2026-01-01T17:30:00+08:00' }),
    'E_PROVENANCE 执行结束早于开始。',
  ],
];

/**
 * A row without a third entry must pass: an observation may read a log of its execution as well as
 * an output.
 */
const observation: Case[] = [
  ['of a log', (research) => research.change(5, {}, { result: ['output', fileOf(3)] })],
  [
    'of a file that its execution did not make',
    (research) => research.change(5, {}, { result: ['output', fileOf(9)] }),
    'E_PROVENANCE 观测读取的原始文件不属于该执行的产物或日志。',
  ],
  [
    'of a running execution that calls itself final',
    (research) => {
      // A running execution has no end yet, so both fields change together.
      research.change(4, { state: 'running', endedAt: null });
      research.recite(5, { run: 4 });
    },
    'E_PROVENANCE 运行中执行的观测必须标为阶段性结果。',
  ],
];

const assessment: Case[] = [
  [
    'by a criterion that its task does not have',
    (research) => research.change(6, { criteria: [{ ...use, ids: ['size'] }] }),
    'E_PROVENANCE 评估所选判据不在该任务版本中。',
  ],
  [
    'of another version of the claim than was planned',
    (research) => research.change(6, {}, { claim: ['subject', research.cite(2, revisionOf(3))] }),
    'E_PROVENANCE 预设判据与评估针对的主张版本不同。',
  ],
  [
    'by an observation that is not its evidence',
    (research) => {
      // `other` cites the same observation as the evidence does, but `evidence` does not list this
      // key. Membership goes by key, not by what the key points to.
      const criteria = [{ ...use, observations: ['other'] }];
      research.change(6, { criteria }, { other: ['evidence', research.cite(5)] });
    },
    'E_PROVENANCE 判据观测不属于评估证据。',
  ],
  [
    'of a trial that passes for planned',
    (research) => {
      research.change(4, { mode: 'trial' });
      // The order matters: observation 5 has to cite the trial before assessment 6 cites
      // observation 5, or the assessment would still reach the execution as it was.
      research.recite(5, { run: 4 });
      research.recite(6, { seen: 5 });
    },
    'E_PROVENANCE 预设检验含不对应的任务、试跑或阶段性观测。',
  ],
  [
    'of a trial in hindsight',
    (research) => {
      research.change(4, { mode: 'trial' });
      research.recite(5, { run: 4 });
      // The plan is asked about preplanned uses alone, so the same trial is accepted once the
      // criteria are declared as chosen afterwards.
      research.change(6, { criteria: [{ ...use, timing: 'posthoc' }] });
      research.recite(6, { seen: 5 });
    },
  ],
  [
    'of what derives from a planned observation',
    (research) => {
      const body = { basis: 'derived', summary: '平均', method: '平均', inputs: ['seen'] };
      // Record 9 stands between the assessment and observation 5; a summary of planned
      // observations still counts as planned.
      research.put(recordOf(9, 'observation', body, { seen: ['basis', research.cite(5)] }));
      research.recite(6, { seen: 9 });
    },
  ],
  [
    'of a source that the task did not name',
    (research) => {
      const body = { basis: 'declared', summary: '据说', sources: ['data'] };
      // This observation rests on a material alone, with no execution behind it, so the task
      // itself would have to name that material.
      research.put(recordOf(9, 'observation', body, { data: ['source', research.cite(1)] }));
      research.recite(6, { seen: 9 });
    },
    'E_PROVENANCE 预设检验含未作为固定任务输入的来源观测。',
  ],
];

const otherClaim = 'E_STATUS_BASIS 状态依据针对另一主张或结论，不能沿用。';

/**
 * The title belongs to the claim and the tags do not. `proven` needs the conclusion `supports`,
 * just as `supported` does, but also the method `proof`.
 */
const card: Case[] = [
  [
    'whose title changed since',
    (research) => research.change(2, { title: '另一主张' }),
    otherClaim,
  ],
  ['whose tags changed since', (research) => research.change(2, { tags: ['新'] })],
  [
    'that calls itself refuted',
    (research) => research.change(2, { status: 'refuted' }),
    otherClaim,
  ],
  ['that calls itself proven', (research) => research.change(2, { status: 'proven' }), otherClaim],
  [
    'whose text links to what may change',
    (research) => {
      const content = '比[它](yarex:ref/it)更快';
      // A current reference has no revision, so the text could come to mean something else after
      // the claim was assessed.
      research.change(2, { content }, { it: ['mention', currentOf(7)] });
    },
    'E_STATUS_BASIS 已采纳状态的主张正文不能使用可漂移的引用。',
  ],
  [
    'that reports an experiment without its source',
    (research) => research.change(7, { role: 'experiment', reportedExperiment: true }),
    'E_PROVENANCE 来源中的实验须固定引用报告材料。',
  ],
];

describe.each([
  ['a material', material],
  ['a relation', relation],
  ['a task', task],
  ['an execution', execution],
  ['an observation', observation],
  ['an assessment', assessment],
  ['a card', card],
])('%s', (_, cases) => {
  test.each(cases)('%s', async (_, change, error) => {
    const research = wholeResearch();
    change(research);
    const { issues } = await research.check();
    // Issues of lower severity are left out, so a row may leave something unknown and still count
    // as free of errors.
    const errors = issues.filter(({ severity }) => severity === 'error');
    expect(errors.map(({ code, message }) => `${code} ${message}`)).toEqual(error ? [error] : []);
  });
});

describe('an execution that is starting', () => {
  test.each([
    [
      'needs its files',
      (research: MemoryResearch) => research.files.set(fileOf(1).digest, 'absent'),
      '实际执行的必要文件尚未取得并核验。',
    ],
    [
      'needs its task',
      (research: MemoryResearch) => {
        // Revision 99 cannot be found in this research, so the task version stays out of reach.
        research.change(4, {}, { task: ['task', research.cite(3, revisionOf(99))] });
      },
      '直接执行所用的任务版本尚不可取得。',
    ],
  ])('%s, and later does not', async (_, change, message) => {
    const research = wholeResearch();
    research.change(4, { state: 'running', endedAt: null });
    change(research);
    const findErrors = async (writing: string[]) => {
      // With `deep` off, a complaint about missing files can come only from the stricter rules for
      // records that are being written.
      const { issues } = await research.check({ deep: false, writing: new Set(writing) });
      return issues.filter(({ severity }) => severity === 'error').map((issue) => issue.message);
    };
    expect(await findErrors([idOf(4)])).toEqual([message]);
    // The same research passes right after it failed: findings about records in `writing` are not
    // kept in the check's memory, so the stricter verdict does not carry over.
    expect(await findErrors([])).toEqual([]);
  });
});
