/*
 * Gathers the plans of an experiment from the graph and has summarizePlans judge them. The path
 * goes from a card to its tasks, from each task to its runs, and from a run through its
 * observations to their assessments.
 */
import { byteOrder } from '#base/byte-order';
import type { ExperimentOutcome } from '#view/board';
import type { ProjectedExecution, ProjectedRecord } from '#view/projected-record';
import { type Plan, type Run, summarizePlans } from './experiment-outcome.ts';
import { currentCiters, findOf, readOf, type ViewRoom } from './view-room.ts';

interface ExperimentCard {
  readonly id: string;
  /** The task that it names. */
  readonly experimentId?: string;
  readonly ranElsewhere?: boolean;
}

/** What became of an experiment; null when nothing was planned for it. */
export function experimentOutcome(
  room: ViewRoom,
  { id, experimentId = '', ranElsewhere }: ExperimentCard,
): ExperimentOutcome | null {
  const planned = currentCiters(room, id, { type: 'task', as: 'sylvent.card' });
  const named = room.source.graph.entity(experimentId)?.current ?? [];
  // A task may both cite the card and be named by it; the set keeps it from counting as two plans.
  const tasks = new Set([...planned, ...named]);
  const outcome = summarizePlans([...tasks].flatMap((task) => readPlan(room, task)));
  // Without a plan the outcome stays null, even for an experiment that ran elsewhere.
  return outcome && { ...outcome, ...(ranElsewhere && { fromSource: true }) };
}

function readPlan(room: ViewRoom, version: string): Plan[] {
  const task = findOf(room, version, 'task');
  const [first] = room.source.graph.entity(version)?.versions ?? [];
  if (!task || !first) return [];
  const runs = ['execution-start', 'execution-end']
    .flatMap((type) => currentCiters(room, version, { type, as: 'task' }))
    .flatMap((run) => readRun(room, run))
    .sort((a, b) => byteOrder(a.time, b.time));
  // Taken from the first version, so editing a task doesn't make its plan a newer one.
  const createdAt = room.source.record(first).time;
  return [{ createdAt, fromSource: task.body.fromSource === true, runs }];
}

function readRun(room: ViewRoom, version: string): Run[] {
  const run = room.source.record(version) as ProjectedRecord<string, ProjectedExecution>;
  const { mode, startedAt = run.time, status } = run.body;
  // Trials don't count as runs: a plan with nothing but trials is still a draft.
  if (mode === 'trial') return [];
  const assessments = currentCiters(room, version, { type: 'observation' }).flatMap((observation) =>
    currentCiters(room, observation, { type: 'assessment' }),
  );
  // One assessment may cite several observations of the same run. Without the set, one that
  // supports two of them would count as two conclusions.
  const conclusions = [...new Set(assessments)].map(
    (assessment) => readOf(room, assessment, 'assessment').body.conclusion,
  );
  return [{ time: startedAt, status, conclusions }];
}
