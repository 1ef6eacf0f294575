/*
 * Answers which version a fixed citation points to, and whether the commit behind it will stay. An
 * unknown citation is examined: the repository with the commit is found, the record read and
 * validated, its commit checked for a pin, and its own references followed, the fixed ones through
 * `find` again. The answer, also a failure, is stored with its findings for later citations from
 * the same repository. Lasting answers go into the memory passed in, the others stay with this
 * object.
 */
import { codeOf, failure } from '#base/failure';
import { isRecordFormat, pinName } from '#yarex4/format';
import type { FileTarget, FixedRecordTarget, Issue, Revision, YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import type { CheckedRepository, Citation, Version } from './checked-repository.ts';
import { Findings } from './findings.ts';
import type { CheckMemory } from './memory.ts';
import { assertWhole } from './past-record.ts';
import type { PinLists } from './pins.ts';
import { roleAllows } from './reference-roles.ts';
import { targetIdentity } from './target-identity.ts';

const citationLimit = 10_000;

/** What records of these types state is judged only as they are now. */
const judgedTypes = new Set(['task', 'execution', 'observation', 'assessment']);

interface Asked {
  /** Takes in what there is to report, also when the answer is a failure. */
  readonly findings: Findings;
  /**
   * For `find` the repository of the citing record, for `keep` the one that has the commit.
   */
  readonly repository: CheckedRepository;
}

/** The past of a research as far as its records cite it; each version is examined once. */
export class CitedHistory {
  /** Whether there were more citations than one check examines. */
  isExhausted = false;
  readonly #checked: CheckedRepository;
  readonly #memory: CheckMemory;
  readonly #citations = new Map<string, Citation>();
  readonly #pinLists: PinLists;
  #count: number;

  constructor(
    checked: CheckedRepository,
    { memory, pinLists }: { memory: CheckMemory; pinLists: PinLists },
  ) {
    this.#checked = checked;
    this.#memory = memory;
    this.#pinLists = pinLists;
    // Remembered citations count against the limit as if they were examined now.
    this.#count = memory.citations.size;
  }

  /** The version that a fixed target in a record of this repository cites. */
  async find(target: FixedRecordTarget, { findings, repository }: Asked): Promise<Version> {
    const { findings: shared, version, error } = await this.#cite(target, repository);
    // Included before the throw, so that whoever catches the error already has what was found on
    // the way to it.
    findings.include(shared);
    if (!version) throw error;
    return version;
  }

  /** Asserts that a cited commit exists; without a pin, git may collect it one day. */
  async keep(
    revision: Revision,
    { findings, repository, ...issue }: Asked & Omit<Issue, 'code' | 'severity' | 'revision'>,
  ): Promise<void> {
    const name = pinName(revision);
    const pinned = (await this.#pinLists.read(repository)).get(name);
    // Git is asked only if there is no pin. It has to happen before the next line, since a commit
    // that git does not have must not be listed as one to keep.
    if (!pinned) await repository.git.commitHash(revision);
    if (this.#isChecked(repository)) findings.revisions.push(revision);
    if (!pinned) {
      findings.add('history', { code: 'W_PIN_MISSING', ...issue, revision });
      findings.lasting = false;
    } else if (!name.endsWith(pinned)) {
      // The name of a pin ends in the hash that it should hold, so a value that is not its ending
      // belongs to another commit.
      throw failure('E_PIN_TARGET', `保留标签目标不符：${revision}`);
    } else if (this.#isChecked(repository)) {
      this.#memory.pins.set(name, pinned);
    }
  }

  async #cite(target: FixedRecordTarget, from: CheckedRepository): Promise<Citation> {
    // The citing directory is part of the key because the search for the holder starts there and
    // may end differently elsewhere. A path cannot contain the null character, so the two parts
    // cannot run together.
    const key = `${from.directory}\0${targetIdentity(target)}`;
    const known = () => this.#memory.citations.get(key) ?? this.#citations.get(key);
    const before = known();
    if (before) return before;
    const citation = await this.#examine(target, from);
    const meanwhile = known(); // another check may have been faster, and findings are shared
    if (meanwhile) return meanwhile;
    const citations = citation.findings.lasting ? this.#memory.citations : this.#citations;
    citations.set(key, citation);
    return citation;
  }

  async #examine(target: FixedRecordTarget, from: CheckedRepository): Promise<Citation> {
    // Made without a place, since these findings are shared and must not name one of the citing
    // records.
    const findings = new Findings();
    try {
      const repository = await this.#findHolder(target, from);
      // What another repository says is examined again in a later check. Set before anything is
      // added, as the steps below may turn it to false but not back to true.
      findings.lasting = this.#isChecked(repository);
      const record = await readVersion(target, repository);
      if (judgedTypes.has(record.type)) {
        const message = '历史依据已核对格式和引用，完整科学语义尚未在当前上下文重新校验。';
        const issue = {
          code: 'U_EXTENSION',
          message,
          record: record.id,
          revision: target.revision,
        };
        // Here `lasting` still tells whether this is the checked repository, because `keep` has
        // not run yet. There the issue depends on whether the record has changed since; for
        // another repository it stands without condition.
        findings.add('provenance', issue, findings.lasting ? { past: record } : undefined);
      }
      const message = '固定引用的提交缺少保留标签。';
      await this.keep(target.revision, { findings, repository, message });
      await this.#examineReferences(record, { findings, repository, revision: target.revision });
      return { findings, version: { record, repository } };
    } catch (error) {
      // The failure is returned rather than thrown, so that it can be stored and shared like a
      // version. It does not last, because what is missing may be there next time.
      findings.lasting = false;
      return { findings, error };
    }
  }

  async #findHolder(target: FixedRecordTarget, from: CheckedRepository) {
    const pinned = (await this.#pinLists.read(from)).get(pinName(target.revision));
    if (pinned && target.revision.endsWith(pinned)) return from; // no need to ask git for its branches
    try {
      return await from.forTarget(target);
    } catch (error) {
      // A neighbour may cite a research that only the checked repository knows, so that one is
      // asked next. Failures other than a missing history are passed on, as is one from the
      // checked repository itself.
      if (this.#isChecked(from) || codeOf(error) !== 'U_HISTORY') throw error;
      return this.#checked.forTarget(target);
    }
  }

  async #examineReferences(
    record: YarexRecord,
    { findings, repository, revision }: Asked & { revision: Revision },
  ): Promise<void> {
    // Compared before counting: at 9,999 the version passes and makes it 10,000, and the next one
    // throws.
    if (this.#count >= citationLimit) {
      this.isExhausted = true;
      throw failure('L_RESOURCE_LIMIT', '固定依据超过本实现的一万对象检查预算。');
    }
    // Counted before its references are followed, so that citations nested in it draw on the same
    // budget.
    this.#count++;
    for (const { rel, target } of record.refs) {
      if (target.kind === 'file') {
        await this.#keepLocations(target, { findings, repository });
        continue;
      }
      // Without a revision the target means the record in the same commit. It is read from there
      // for its type, but neither validated nor followed further.
      const cited = target.revision
        ? await this.find(target, { findings, repository })
        : await repository.fixedRecord(revision, target.id);
      if (!cited.record) throw failure('E_REF_KEY', '历史对象引用的目标不存在。');
      if (!roleAllows(rel, cited.record.type)) {
        throw failure('E_REF_TYPE', '历史引用作用与对象类型不符。');
      }
    }
  }

  async #keepLocations({ locations = [] }: FileTarget, asked: Asked): Promise<void> {
    const message = '历史依据中的原位文件缺少保留标签。';
    for (const location of locations) {
      if (location.kind !== 'git' || location.url) continue;
      await this.keep(location.revision, { ...asked, message });
    }
  }

  #isChecked({ directory }: CheckedRepository): boolean {
    return directory === this.#checked.directory;
  }
}

async function readVersion(
  { id, repository, revision }: FixedRecordTarget,
  holder: CheckedRepository,
): Promise<YarexRecord> {
  const { manifestId, record, problem } = await holder.fixedRecord(revision, id);
  // Comes before the test for a missing record, so that a wrong repository is named as the cause
  // even if it lacks the record too.
  if (manifestId !== repository) {
    throw failure('E_REPOSITORY_ID', '固定引用的目标提交属于另一仓库。');
  }
  if (!record) {
    // A problem that the repository reports tells more than the mere absence of the record, so it
    // goes first.
    const { code, message } = problem ?? {
      code: 'E_REF_KEY',
      message: '目标提交中没有所引用的对象。',
    };
    throw failure(code, message);
  }
  // Has to precede the validation, which would otherwise blame a record in a newer format for
  // invalid fields.
  assertKnownFormat(record);
  assertWhole(validateFormat(record));
  return record;
}

/** A newer program may have written it: that is no fault, but nobody here can tell what it says. */
export function assertKnownFormat({ format }: YarexRecord): void {
  if (isRecordFormat(format)) return;
  throw failure('U_FORMAT', '当前目标是尚不支持的格式，不能解释其科学含义。');
}
