/*
 * Checks what an observation rests on and turns it into references for its record. The basis picks
 * one of three ways: an execution with chosen files, a source material, or earlier observations.
 * Each way returns the references together with the body members that name them by key, so the two
 * halves have to be saved together. Unfit grounds are refused by throwing, before the caller has
 * saved anything.
 */
import { failure } from '#base/failure';
import { referToVersion, referToVersions } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import type { CiteLocator } from '#view/projected-record';
import { isType, type ObservationBody, type Reference } from '#yarex4/types';
import { chooseFiles } from './choose-files.ts';

/** What an observation rests on: one of these by its `basis`. */
export interface Grounds {
  readonly basis: ObservationBody['basis'];
  /** An execution that is over, and those of its files that were read. */
  readonly executionId?: string;
  /**
   * Files or folders among the outputs, or exact paths of logs; one that matches nothing is
   * refused, and an empty list cites no files.
   */
  readonly paths?: readonly string[];
  readonly sourceId?: string;
  readonly locator?: CiteLocator;
  readonly observationIds?: readonly string[];
}

interface Cited {
  readonly refs: readonly Reference[];
  /**
   * These members hold keys of `refs`, not ids of objects.
   */
  readonly body: Pick<ObservationBody, 'execution' | 'outputs' | 'sources' | 'inputs'>;
}

type Room = Pick<ResearchRoom, 'native' | 'nativeTarget'>;

/**
 * Only the members that belong to the basis are read; `paths` given with a declared basis, for
 * example, have no effect.
 */
export async function citeGrounds(room: Room, grounds: Grounds): Promise<Cited> {
  switch (grounds.basis) {
    case 'observed':
      return citeExecution(room, grounds);
    case 'declared':
      return citeSource(room, grounds);
    case 'derived':
      return citeObservations(room, grounds);
    default:
      return { refs: [], body: {} }; // the check of the record refuses it
  }
}

async function citeExecution(
  room: Room,
  { executionId = '', paths = [] }: Grounds,
): Promise<Cited> {
  // Without an id there is no lookup, and null then meets the same refusal as a record of another
  // type.
  const execution = executionId ? await room.native(executionId) : null;
  // The type is tested first, since only an execution has the state and mode that are read next. A
  // trial that is still running therefore gets this message, not the one about trials.
  if (!isType(execution, 'execution') || execution.body.state === 'running') {
    throw failure('E_INPUT', '实测观测需要包含结果的已结束执行版本。');
  }
  if (execution.body.mode === 'trial') {
    throw failure('E_INPUT', '这是一次试跑，只用于估算正式执行的耗时与费用，不能作为观测依据。');
  }
  const outputs = chooseFiles(execution, paths);
  const cited = { id: executionId, key: 'execution', rel: 'evidence' };
  return {
    refs: [await referToVersion(room, cited), ...outputs],
    body: { execution: cited.key, outputs: outputs.map(({ key }) => key) },
  };
}

async function citeSource(room: Room, { sourceId = '', locator }: Grounds): Promise<Cited> {
  const source = await referToVersion(room, {
    id: sourceId,
    key: 'source',
    rel: 'source',
    locator,
  });
  const { refs } = await room.native(sourceId);
  // A copy is recognised by its own reference to the original, so the record of the source has to
  // be read as well as cited.
  if (refs.some(({ rel }) => rel === 'derived-from')) {
    throw failure('E_INPUT', '阅读副本不能直接作为出处，请引用它的原件材料。');
  }
  return { refs: [source], body: { sources: [source.key] } };
}

async function citeObservations(room: Room, { observationIds = [] }: Grounds): Promise<Cited> {
  // The keys are numbered from the prefix: a single observation is cited as `input-1`.
  const refs = await referToVersions(room, observationIds, { key: 'input', rel: 'basis' });
  return { refs, body: { inputs: refs.map(({ key }) => key) } };
}
