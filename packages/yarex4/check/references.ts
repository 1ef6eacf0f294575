/*
 * Resolves each reference of a record to a file, a fixed version or a current record, and returns
 * them by key. Problems go into the findings under the key concerned, so one bad reference does
 * not keep the next from being followed. A target with a revision is looked up in history, one
 * without in the context being checked.
 */
import type { FileTarget, Reference, YarexRecord } from '#yarex4/types';
import type { Version } from './checked-repository.ts';
import { checkFile } from './files.ts';
import { describe } from './findings.ts';
import { assertKnownFormat } from './history.ts';
import { roleAllows } from './reference-roles.ts';
import type { Checking, CheckRun } from './run.ts';

/** A reference with what it points to, unless that could not be had. */
export interface BoundReference extends Reference {
  readonly found?: FileTarget | Version;
}

/** Follows the references of a record in their order; of two with one key the later counts. */
export async function bindReferences(
  { refs }: YarexRecord,
  { findings, run }: Checking,
): Promise<ReadonlyMap<string, BoundReference>> {
  const bound = new Map<string, BoundReference>();
  for (const reference of refs) {
    const { key: refKey, rel } = reference;
    if (bound.has(refKey)) {
      findings.add('structure', { code: 'E_REF_KEY', message: `引用 key 重复：${refKey}`, refKey });
    }
    if (rel.includes('.')) {
      const message = `尚未解释引用作用：${rel}`;
      findings.add('provenance', { code: 'U_EXTENSION', message, refKey });
    }
    // Awaited one at a time, which keeps the findings in the order of the references. The entry is
    // set even when nothing was found, so callers must expect `found` to be undefined.
    bound.set(refKey, { ...reference, found: await follow(reference, { findings, run }) });
  }
  return bound;
}

async function follow(
  { key: refKey, rel, target }: Reference,
  { findings, run }: Checking,
): Promise<BoundReference['found']> {
  if (target.kind === 'file') {
    await checkFile(target, { refKey, findings, run });
    return target;
  }
  try {
    const found = target.revision
      ? await run.history.find(target, { findings, repository: run.repository })
      : findCurrent(target.id, run);
    if (!found) {
      findings.add('structure', { code: 'E_REF_KEY', message: '当前引用的对象不存在。', refKey });
    } else if (!roleAllows(rel, found.record.type)) {
      const message = `引用 ${rel} 的对象类型不符。`;
      findings.add('structure', { code: 'E_REF_TYPE', message, refKey });
    }
    // A record of the wrong type is still returned after its issue is added; later rules get to
    // see it.
    return found;
  } catch (error) {
    const { revision } = target;
    findings.add('history', { ...describe(error, { code: 'U_HISTORY' }), refKey, revision });
    findings.doubt('provenance');
    return undefined;
  }
}

function findCurrent(id: string, { context, repository }: CheckRun): Version | undefined {
  const record = context.records.get(id);
  if (!record) return undefined;
  // Throws inside the `try` of `follow`, so an unknown format of a current record is reported
  // under history, with an undefined revision.
  assertKnownFormat(record);
  return { record, repository };
}
