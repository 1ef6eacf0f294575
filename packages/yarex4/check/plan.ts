/*
 * Decides whether an observation was foreseen by one fixed version of a task. The walk goes down
 * through the inputs of derived observations until it reaches observed ones, which need a formal
 * run of that very version, or others, which must be inputs of the task itself. Each step looks up
 * its targets from the repository where the citing record was found. A breach throws, while a
 * record that cannot be had only leaves a doubt in the findings.
 */
import { failure } from '#base/failure';
import {
  type BodyOf,
  type FixedRecordTarget,
  isType,
  type ObservationBody,
  type Target,
  type TaskBody,
  type YarexRecord,
} from '#yarex4/types';
import type { CheckedRepository, Version } from './checked-repository.ts';
import { type Bindings, targetsOf, unfounded } from './fields.ts';
import { targetIdentity } from './target-identity.ts';

type Observation = YarexRecord<'observation', ObservationBody>;

/** One version of a task, as the plan that observations are held against. */
export class Plan {
  readonly #bindings: Bindings;
  readonly #version: string;
  readonly #sources: ReadonlySet<string>;
  /**
   * Keyed by target identity: `open` while the walk is still below that observation, `done` once
   * it is through. The map outlives a single call, so calls on one plan must be awaited in turn,
   * or one would take another's open entry for a cycle.
   */
  readonly #followed = new Map<string, 'open' | 'done'>();

  constructor(
    task: YarexRecord<'task', TaskBody>,
    { target, bindings }: { target: Target; bindings: Bindings },
  ) {
    this.#bindings = bindings;
    this.#version = targetIdentity(target);
    this.#sources = new Set(task.body.inputs.map(targetsOf(task)).map(targetIdentity));
  }

  /** Asserts that an observation, or all that it derives from, was planned. */
  async assertCovers(target: Target, from: CheckedRepository): Promise<void> {
    const identity = targetIdentity(target);
    if (this.#followed.get(identity) === 'done') return;
    if (this.#followed.has(identity)) throw unfounded('观测依据链存在循环。');
    // Must be set before descending. With a → b → a, the second visit finds a still open and
    // throws instead of recursing forever; an input shared by two derived observations is found
    // `done` and skipped.
    this.#followed.set(identity, 'open');
    const observation = await this.#find(target, { from, type: 'observation' });
    if (observation) await this.#assertPlanned(observation, identity);
    this.#followed.set(identity, 'done');
  }

  async #assertPlanned(observation: Version<Observation>, identity: string): Promise<void> {
    const { basis } = observation.record.body;
    if (basis === 'derived') await this.#assertCoversInputs(observation);
    else if (basis === 'observed') await this.#assertFormalRun(observation);
    else if (!this.#sources.has(identity)) {
      throw unfounded('预设检验含未作为固定任务输入的来源观测。');
    }
  }

  async #assertCoversInputs({ record, repository }: Version<Observation>): Promise<void> {
    const targets = new Map(record.refs.map(({ key, target }) => [key, target]));
    for (const key of record.body.inputs ?? []) {
      const target = targets.get(key);
      if (!target) throw failure('E_REF_KEY', '派生观测缺少输入引用。');
      await this.assertCovers(target, repository);
    }
  }

  async #assertFormalRun({ record, repository }: Version<Observation>): Promise<void> {
    const { execution: key = '', preliminary } = record.body;
    const target = targetsOf(record)(key);
    const execution = await this.#find(target, { from: repository, type: 'execution' });
    if (!execution) return;
    const { mode, task } = execution.record.body;
    // The identity includes the revision, so a run made for an earlier revision of the same task
    // does not count as its own.
    const isOwn = targetIdentity(targetsOf(execution.record)(task)) === this.#version;
    if (!isOwn || mode !== 'formal' || preliminary) {
      throw unfounded('预设检验含不对应的任务、试跑或阶段性观测。');
    }
  }

  /** What cannot be had proves nothing, but refutes nothing either. */
  async #find<Type extends 'observation' | 'execution'>(
    target: Target,
    { from, type }: { from: CheckedRepository; type: Type },
  ): Promise<Version<YarexRecord<Type, BodyOf[Type]>> | undefined> {
    const { findings, run } = this.#bindings;
    try {
      const asked = { findings, repository: from };
      const { record, repository } = await run.history.find(target as FixedRecordTarget, asked);
      if (isType(record, type)) return { record, repository };
    } catch {
      // The citation itself reports why.
    }
    // Reached when the lookup throws and also when the record found has another type.
    findings.doubt('provenance');
    return undefined;
  }
}
