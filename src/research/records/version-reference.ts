import { failure } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import type { CiteLocator } from '#view/projected-record';
import { versionHandle } from '#view/version-handle';
import type { Reference } from '#yarex4/types';
import { placeAt } from './locators.ts';

type Room = Pick<ResearchRoom, 'nativeTarget'>;

/** A stored reference to one version of a record, which stays whatever becomes of the record. */
export async function referToVersion(
  room: Room,
  { id, key, rel, locator }: { id: string; key: string; rel: string; locator?: CiteLocator },
): Promise<Reference> {
  return { key, rel, target: await room.nativeTarget(id), ...placeAt(locator) };
}

/** The same for several records; their keys are the given one with a number. */
export async function referToVersions(
  room: Room,
  ids: readonly string[],
  { key, rel }: { key: string; rel: string },
): Promise<Reference[]> {
  const refs: Reference[] = [];
  for (const id of ids) {
    refs.push(await referToVersion(room, { id, key: `${key}-${refs.length + 1}`, rel }));
  }
  return refs;
}

/** The handle of the version that a key of the record stands for. */
export function versionAt({ refs }: { readonly refs: readonly Reference[] }, key: string): string {
  const target = refs.find((reference) => reference.key === key)?.target;
  if (target?.kind === 'record' && target.revision) {
    return versionHandle(target.id, target.revision);
  }
  throw failure('E_REF_KEY', `引用没有指向固定版本：${key}`);
}
