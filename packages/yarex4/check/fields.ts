import { type Failure, failure } from '#base/failure';
import {
  type BodyOf,
  isType,
  type Reference,
  type StandardType,
  type Target,
  type YarexRecord,
} from '#yarex4/types';
import { fieldKeys } from './body-fields.ts';
import type { Version } from './checked-repository.ts';
import type { BoundReference } from './references.ts';
import type { Checking } from './run.ts';

/** What the judgement of a record rests on: its references with what they point to. */
export interface Bindings extends Checking {
  readonly references: ReadonlyMap<string, BoundReference>;
}

/** Asserts that the fields of a body name references of the right role and kind. */
export function assertFields(
  record: { readonly type: string; readonly body: object },
  { references }: Bindings,
): void {
  for (const { key, roles, target } of fieldKeys(record)) {
    const reference = references.get(key);
    if (!reference || !roles.includes(reference.rel)) {
      throw failure('E_REF_KEY', `字段引用没有正确作用：${key}`);
    }
    const { found } = reference;
    const kind = found && 'record' in found ? found.record.type : found?.kind;
    if (kind && target && kind !== target) {
      throw failure('E_REF_TYPE', `字段引用的类型不符：${key}`);
    }
  }
}

/** The record that a field points to; nothing if it could not be had. */
export function recordAt<Type extends StandardType>(
  { references }: Bindings,
  { key, type }: { key: string; type: Type },
): Version<YarexRecord<Type, BodyOf[Type]>> | undefined {
  const found = references.get(key)?.found;
  if (!found || !('record' in found)) return undefined;
  const { record, repository } = found;
  return isType(record, type) ? { record, repository } : undefined;
}

/** Looks up what the keys in the body of a record point to. */
export function targetsOf({ refs }: { readonly refs: readonly Reference[] }) {
  const targets = new Map(refs.map(({ key, target }) => [key, target]));
  return (key: string): Target => {
    const target = targets.get(key);
    if (!target) throw failure('E_REF_KEY', `依据内部缺少引用：${key}`);
    return target;
  };
}

/** What a record states does not follow from what it rests on. */
export function unfounded(message: string): Failure {
  return failure('E_PROVENANCE', message);
}
