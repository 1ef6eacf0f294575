/*
 * Builds the small world that tests of observations need: a claim, a plan that tests it, a run of
 * that plan and an observation of the run. Each step takes the saved record of the one before and
 * refers to it, so they are called in this order. Records are written straight through
 * `saveRecord`, whereas `observe` goes through `addObservation`, the code under test.
 */
import { addObservation, type ObservationInput } from '#research/changes/observations';
import { archive } from '#research/files/archive';
import { ResearchProject } from '#research/fixture';
import { newRecord } from '#research/records/new-record';
import { referToVersion, referToVersions } from '#research/records/version-reference';
import type { SavedRecord } from '#research/research-room';
import type { YarexResearch } from '#research/yarex-research';
import type { ObservationNode } from '#view/board';
import type { ExecutionBody, Reference } from '#yarex4/types';

/** A research whose hypotheses are tested by experiments. */
export class Laboratory {
  readonly research: YarexResearch;

  constructor(research: YarexResearch) {
    this.research = research;
  }

  static async open(): Promise<Laboratory> {
    const project = await ResearchProject.create();
    return new Laboratory(await project.openResearch());
  }

  /**
   * Saving happens inside `mutate`, as it does in `observe`; callers need not wrap it themselves.
   */
  save(type: string, body: object, refs: readonly Reference[] = []): Promise<SavedRecord> {
    const record = newRecord(type, { refs, body });
    return this.research.mutate(() => this.research.saveRecord(record));
  }

  claim(title: string, refs?: readonly Reference[]): Promise<SavedRecord> {
    const body = { title, content: title, role: 'hypothesis', status: 'untested' };
    return this.save('card', body, refs);
  }

  /** An experiment with one criterion for the card; `known` is what it takes for given. */
  async plan(card: SavedRecord, known: readonly string[] = []): Promise<SavedRecord> {
    // The key is what the criterion below names as its subject, so both have to stay the same
    // word.
    const subject = { id: card.id, key: 'subject', rel: 'subject' };
    const inputs = await referToVersions(this.research, known, { key: 'input', rel: 'input' });
    const body = {
      title: '实验',
      brief: '检验',
      purpose: 'test',
      inputs: inputs.map(({ key }) => key),
      criteria: [{ id: 'better', subject: 'subject', supports: '更好' }],
    };
    return this.save('task', body, [await referToVersion(this.research, subject), ...inputs]);
  }

  /** A run that wrote these files, each of which holds its own path, and one log. */
  async run(
    plan: SavedRecord,
    { paths = [], ...more }: { paths?: readonly string[] } & Partial<ExecutionBody> = {},
  ): Promise<SavedRecord> {
    // The plan is named by its `record` handle here, while `plan` names the card by its id.
    const task = { id: plan.record, key: 'task', rel: 'task' };
    // The body maps each path to the key of a reference: for `out/a.csv` and `out/b.csv` the keys
    // are `output-1` and `output-2`. `files` below must use the same keys, or the paths would lead
    // nowhere.
    const outputs = paths.map((path, index) => ({ path, file: `output-${index + 1}` }));
    const files = outputs.map(async ({ path, file: key }) => ({
      key,
      rel: 'output',
      target: await archive(this.research, Buffer.from(path), {}),
    }));
    // A log carries its path in the locator of its reference, whereas the path of an output stands
    // in the body. `chooseFiles` compares a requested log with this locator.
    const log = {
      key: 'log',
      rel: 'log',
      target: await archive(this.research, Buffer.from('log'), {}),
      locator: { path: 'run.log' },
    };
    // `more` is spread last, so that a test can turn the completed formal run into a running one
    // or a trial.
    const body = {
      task: 'task',
      mode: 'formal',
      capture: 'reported',
      state: 'completed',
      inputs: [],
      outputs,
      logs: ['log'],
      executor: { kind: 'agent', name: 'codex', model: 'm' },
      limitations: '转述',
      ...more,
    };
    // The files were being archived since the map above; here their references are awaited and
    // keep the order of `paths`.
    const refs = [await referToVersion(this.research, task), ...(await Promise.all(files)), log];
    return this.save('execution', body, refs);
  }

  observe(input: Partial<ObservationInput>): Promise<ObservationNode> {
    // The defaults describe an observed basis without an execution, so a test has to give
    // `executionId` or another basis.
    const observation = { basis: 'observed', summary: '看到', ...input } as const;
    return this.research.mutate(() => addObservation(this.research, observation));
  }
}
