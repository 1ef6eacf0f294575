/*
 * Builds records and a research in memory on which tests can run the real check. `MemoryResearch`
 * holds the current records in one map, and a commit copies that map under a new revision, from
 * which fixed citations are read later. Order therefore matters: a record has to be put and
 * committed before a citation of it can be resolved. `wholeResearch` repeats these steps to build
 * one connected example.
 */
import { failure } from '#base/failure';
import { type CheckOptions, checkRepository } from '#yarex4/check';
import { pinName } from '#yarex4/format';
import { freezeDeep } from '#yarex4/freeze';
import { mergePatch } from '#yarex4/merge-patch';
import type {
  Canvas,
  CheckReport,
  Context,
  CurrentRecordTarget,
  FileTarget,
  FixedRecordTarget,
  Reference,
  Revision,
  StoredConversation,
  Target,
  YarexRecord,
} from '#yarex4/types';
import type { CheckedRepository } from './checked-repository.ts';

/** Ids by a number, so that records stand in the order of theirs. */
export function idOf(number: number): string {
  // Padding makes the order of the texts that of the numbers: without it, 10 would sort before 2.
  // It holds up to twelve digits.
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
}

export function revisionOf(number: number): Revision {
  return `git:sha1:${String(number).padStart(40, '0')}`;
}

export function fileOf(number: number, more?: Partial<FileTarget>): FileTarget {
  // `more` comes last and can replace any default, so the same number with another size gives two
  // claims about one digest.
  return { kind: 'file', digest: `sha256:${String(number).padStart(64, '0')}`, size: 10, ...more };
}

export function currentOf(number: number): CurrentRecordTarget {
  return { kind: 'record', id: idOf(number) };
}

export type References = { readonly [key: string]: readonly [rel: string, target: Target] };

export function recordOf(number: number, type: string, body: object, refs: References = {}) {
  // The cast lets a test pass any type and body, also ones that the format refuses, such as a card
  // with an empty body.
  return freezeDeep({
    format: 'yarex.record/4.1',
    id: idOf(number),
    type,
    refs: Object.entries(refs).map(([key, [rel, target]]): Reference => ({ key, rel, target })),
    body,
  }) as YarexRecord;
}

/** A research in memory, whose commits keep what it held at the time. */
export class MemoryResearch implements CheckedRepository {
  readonly directory: string;
  readonly id: string;
  readonly records = new Map<string, YarexRecord>();
  readonly canvases = new Map<string, Canvas>();
  readonly conversations = new Map<string, StoredConversation>();
  readonly commits = new Map<Revision, ReadonlyMap<string, YarexRecord>>();
  readonly pins = new Map<string, string>();
  /** What became of files that are not as they should be, by digest. */
  readonly files = new Map<string, 'absent' | 'corrupt'>();
  readonly neighbours = new Map<string, MemoryResearch>();

  readonly #number: number;

  constructor(number = 0) {
    this.directory = `/research-${number}`;
    this.id = idOf(number);
    this.#number = number;
  }

  get latest(): Revision {
    // A thousand revisions are set aside for each research, so that those of several do not
    // collide: the first commit of research 99 is 99001, that of research 0 is 1. Before the first
    // commit this names a revision that `commits` does not hold.
    return revisionOf(this.#number * 1000 + this.commits.size);
  }

  put(...records: YarexRecord[]): void {
    for (const record of records) this.records.set(record.id, record);
  }

  /** Merges into the body, and replaces the references with these keys. */
  change(number: number, body: object, refs: References = {}): void {
    // The record must have been put before; the cast hides that the lookup may give nothing.
    const record = this.records.get(idOf(number)) as YarexRecord;
    const kept = record.refs.map(({ key, rel, target }) => [key, [rel, target]] as const);
    // New references are spread last, so one with a known key takes the place of the old and a new
    // key is added. References not named in `refs` stay as they were.
    const all = { ...Object.fromEntries(kept), ...refs };
    this.put(recordOf(number, record.type, mergePatch(record.body, body) as object, all));
  }

  /** Commits, and lets references of a record cite these others as they are now. */
  recite(number: number, targets: { readonly [key: string]: number }): void {
    // Has to come first, since `cite` points to the latest commit. The record itself changes after
    // it, so its new references are not part of that commit.
    this.commit();
    const { refs } = this.records.get(idOf(number)) as YarexRecord;
    const cited = refs.filter(({ key }) => key in targets);
    // The role is kept and only the target replaced. The fallback to 0 satisfies the type: the
    // filter above leaves keys that are in `targets`.
    const changes = cited.map(({ key, rel }) => [key, [rel, this.cite(targets[key] ?? 0)]]);
    this.change(number, {}, Object.fromEntries(changes));
  }

  commit({ pinned = true } = {}): Revision {
    // One more than the commits so far, which is what `latest` gives once this one is stored: with
    // five commits, both come to revision 6.
    const revision = revisionOf(this.#number * 1000 + this.commits.size + 1);
    // Copies the map but shares the records. That is enough because `change` puts a new record in
    // place of the old one instead of altering it.
    this.commits.set(revision, new Map(this.records));
    // A pin holds the bare hash, without the prefix of the revision. An unpinned commit can still
    // be read, but the check warns of it.
    if (pinned) this.pins.set(pinName(revision), revision.slice('git:sha1:'.length));
    return revision;
  }

  /** A target for the record as the last commit has it. */
  cite(number: number, revision = this.latest): FixedRecordTarget {
    // Does not look whether the commit has the record, so tests can also cite what is missing.
    return { kind: 'record', id: idOf(number), repository: this.id, revision };
  }

  context(more: Partial<Context> = {}): Context {
    const { records, canvases, conversations, id } = this;
    const manifest = { format: 'yarex.repository/4.1', id, name: '研究' };
    // The maps are passed on as they are, not copied, so a context sees records that are put
    // later.
    return { manifest, records, canvases, conversations, issues: [], revision: null, ...more };
  }

  check(options: CheckOptions = { deep: false }): Promise<CheckReport> {
    return checkRepository(this, this.context(), options);
  }

  readonly git: CheckedRepository['git'] = {
    // A copy, so that a list already read does not change with later commits.
    pins: async () => new Map(this.pins),
    commitHash: async (revision) => {
      if (this.commits.has(revision)) return revision.slice('git:sha1:'.length);
      throw failure('U_HISTORY', `尚未取得提交：${revision}`);
    },
  };

  readonly content: CheckedRepository['content'] = {
    locate: async ({ digest }) => {
      // Files count as verified unless a test has entered their digest in `files`.
      const state = this.files.get(digest) ?? 'verified';
      return { state, path: null, issues: [], recovery: 'no-known-copy' };
    },
  };

  async forTarget({ repository, revision }: FixedRecordTarget): Promise<MemoryResearch> {
    // Asks for the commit before it looks at the repository id. A target with a wrong id is thus
    // still found here, and the mismatch shows when `manifestId` is compared.
    if (this.commits.has(revision)) return this;
    const neighbour = this.neighbours.get(repository);
    if (neighbour) return neighbour;
    throw failure('U_HISTORY', '尚未取得或接收固定引用所属的仓库历史。');
  }

  async fixedRecord(revision: Revision, id: string) {
    // An unknown revision and a missing record both give null.
    const record = this.commits.get(revision)?.get(id) ?? null;
    return { manifestId: this.id, record, problem: null };
  }
}

/**
 * A hypothesis tested by the book: from data (1) and a claim (2) a test is planned (3) and run (4),
 * its result observed (5), assessed (6) and adopted by the claim, which raises (8) a question (7).
 */
export function wholeResearch(): MemoryResearch {
  const research = new MemoryResearch();
  const [table, result, log] = [fileOf(1), fileOf(2), fileOf(3)];
  research.put(
    recordOf(1, 'material', { title: '数据', content: 'table' }, { table: ['content', table] }),
    recordOf(2, 'card', { title: '主张', content: '更快', role: 'hypothesis' }),
  );
  research.commit();
  // Both are cited from the first commit, so the task rests on the claim as it was before it had a
  // status.
  const [data, claim] = [research.cite(1), research.cite(2)];
  const criteria = [{ id: 'speed', subject: 'claim', supports: '更快' }];
  research.put(
    recordOf(
      3,
      'task',
      { title: '检验', brief: '测量速度', purpose: 'test', inputs: ['data'], criteria },
      { data: ['input', data], claim: ['subject', claim] },
    ),
  );
  research.commit();
  const task = research.cite(3);
  // As a direct execution it must list every file behind its inputs. The material `data` contains
  // the same file that `table` refers to, so the single input file accounts for both inputs.
  research.put(
    recordOf(
      4,
      'execution',
      {
        task: 'task',
        mode: 'formal',
        capture: 'direct',
        state: 'completed',
        inputs: ['data', 'table'],
        inputFiles: [{ path: 'table.csv', file: 'table' }],
        outputs: [{ path: 'result.csv', file: 'result' }],
        logs: ['log'],
        executor: { kind: 'program', name: 'Sylvent' },
        startedAt: '2026-01-01T10:00:00Z',
        endedAt: '2026-01-01T18:30:00+08:00',
      },
      {
        task: ['task', task],
        data: ['input', data],
        table: ['input', table],
        result: ['output', result],
        log: ['log', log],
      },
    ),
  );
  research.commit();
  research.put(
    recordOf(
      5,
      'observation',
      { basis: 'observed', summary: '快一倍', execution: 'run', outputs: ['result'] },
      { run: ['evidence', research.cite(4)], result: ['output', result] },
    ),
  );
  research.commit();
  // `speed` is the id of the criterion that the task defines above, and the keys refer to the
  // references of the assessment.
  const use = { task: 'task', ids: ['speed'], observations: ['seen'], timing: 'preplanned' };
  research.put(
    recordOf(
      6,
      'assessment',
      {
        subject: 'claim',
        method: 'empirical',
        conclusion: 'supports',
        reasoning: '快一倍即更快',
        evidence: ['seen'],
        criteria: [use],
      },
      { claim: ['subject', claim], seen: ['evidence', research.cite(5)], task: ['criteria', task] },
    ),
  );
  research.commit();
  // Comes after the fifth commit, which holds the assessment to cite. The adopted claim, the
  // question and the relation stay uncommitted, so a test that cites one of them has to commit
  // first.
  research.change(
    2,
    { status: 'supported', statusBasis: ['assessment'] },
    { assessment: ['assessment', research.cite(6)] },
  );
  research.put(
    recordOf(7, 'card', { title: '问题', content: '为何更快？', role: 'question' }),
    recordOf(
      8,
      'relation',
      { from: 'from', to: 'to', kind: 'raises' },
      {
        from: ['from', currentOf(2)],
        to: ['to', currentOf(7)],
      },
    ),
  );
  return research;
}
