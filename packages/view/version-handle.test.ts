/*
 * Builds handles and splits them again: a real handle gives back its id and revision, and a near
 * miss comes back whole as an id with a null revision.
 */
import { expect, test } from 'vitest';
import { splitHandle, versionHandle } from './version-handle.ts';

const id = '0198c5a2-7a3e-7b1c-8d2e-0123456789ab';
const hash = 'a'.repeat(40);

test.each(['sha1', 'sha256'])('a handle names a record at a %s commit', (algorithm) => {
  // A sha1 digest has 40 hex digits and a sha256 digest has 64.
  const revision = `git:${algorithm}:${'b'.repeat(algorithm === 'sha1' ? 40 : 64)}`;
  const handle = versionHandle(id, revision);
  expect(handle).toBe(`${id}~${algorithm}-${'b'.repeat(algorithm === 'sha1' ? 40 : 64)}`);
  expect(splitHandle(handle)).toEqual({ id, revision });
});

test.each([
  id,
  'c'.repeat(64),
  `${id}~sha1-${hash}`.toUpperCase(),
  `${id}~sha1-${'a'.repeat(64)}`,
  `${id}~sha1-${hash}~`,
  `${id}~sha1-${hash}\n`,
  `${id}~sha1:${hash}`,
  '',
])('%j is an id without a revision', (value) => {
  expect(splitHandle(value)).toEqual({ id: value, revision: null });
});
