/*
 * Clones the previous value once and writes the patch into that clone member by member, so both
 * inputs may be frozen and share nothing with the result.
 */
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';

type Members = { [name: string]: unknown };

const closedNames = new Set(['__proto__', 'constructor', 'prototype']);

/** Applies an update: a missing member stays, `null` deletes, objects merge, all else replaces. */
export function mergePatch(previous: unknown, patch: unknown): unknown {
  return mergeInto(structuredClone(previous), patch);
}

function mergeInto(target: unknown, patch: unknown): unknown {
  if (!isObject(patch)) return structuredClone(patch);
  // A target that is no object starts empty, so nested nulls still vanish: 'text' patched with {
  // b: { c: null } } gives { b: {} }.
  const merged: Members = isObject(target) ? target : {};
  for (const [name, value] of Object.entries(patch)) {
    if (closedNames.has(name)) throw failure('E_FIELD', '不支持的更新字段。');
    if (value === null) delete merged[name];
    else merged[name] = mergeInto(merged[name], value);
  }
  return merged;
}
