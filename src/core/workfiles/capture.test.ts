/*
 * Compares a folder with an inventory taken before it was changed. Every test starts from the same
 * state: one file kept, one edited, one removed and one added, and the same again under inputs
 * except for the kept one. The contents differ in length, so sizes as well as hashes tell them
 * apart. A small store in memory records what it is handed.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { digestFile, sha256 } from '#system/digest';
import { captureChanges, changedSince, diffWorkspaceChanges } from './capture.ts';
import { type InventoryEntry, inventory } from './inventory.ts';

let folder: string;
let before: InventoryEntry[];
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'capture-'));
  await write({
    kept: '1',
    edited: '1',
    removed: '1',
    'inputs/edited': '1',
    'inputs/removed': '1',
  });
  // Must come after the first files are written and before the changes below, since all the tests
  // measure from here.
  before = await inventory(folder);
  await rm(join(folder, 'removed'));
  await rm(join(folder, 'inputs/removed'));
  await write({ edited: '22', 'out/added': '333', 'inputs/edited': '22', 'inputs/added': '333' });
});
afterEach(() => rm(folder, { recursive: true }));

async function write(files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

/** Keeps note of what it is given, and where it is asked to place it. */
function createStore() {
  const stored: Record<string, string | undefined> = {};
  // Answers with the digest of the real file, so the objects in the results can be compared with
  // hashes of the texts.
  const putFile = (file: string, { preferredPath }: { preferredPath?: string }) => {
    stored[relative(folder, file)] = preferredPath;
    return digestFile(file);
  };
  return { stored, putFile };
}

const edited = { path: 'edited', object: sha256('22'), byteSize: 2 };
const added = { path: 'out/added', object: sha256('333'), byteSize: 3 };
/**
 * The file is gone by then, so hash and size are those of its old content.
 */
const removed = { path: 'removed', object: sha256('1'), byteSize: 1 };

describe('what a run did to its folder', () => {
  test('is stored, except for its inputs', async () => {
    const store = createStore();
    // The removed file is missing here; removals are told only when changes are tracked.
    expect(await captureChanges(folder, before, { store })).toEqual([edited, added]);
    expect(store.stored).toEqual({ edited: undefined, 'out/added': undefined });
  });

  test('is told change by change when that is wanted', async () => {
    const changes = [
      { ...edited, change: 'edit' },
      { ...added, change: 'add' },
      { ...removed, change: 'remove' },
    ];
    const store = createStore();
    expect(await captureChanges(folder, before, { store, trackChanges: true })).toEqual(changes);
    // Two inventories alone yield the same list, with no store involved.
    expect(diffWorkspaceChanges(before, await inventory(folder))).toEqual(changes);
  });

  test('goes to names that every system can hold', async () => {
    // Where a backslash is an ordinary character, the last of these is one file in the folder
    // itself and not a path.
    await write({ 'out/a?': '', 'out/a*': '', 'C:\\out\\a.csv': '' });
    const store = createStore();
    await captureChanges(folder, before, { store, preferredPrefix: 'runs/1' });
    // Each character that some system forbids becomes an underscore. Then `a*` and `a?` would both
    // be `a_`, so the later one gets -2.
    expect(store.stored).toEqual({
      'C:\\out\\a.csv': 'runs/1/C__out_a.csv',
      edited: 'runs/1/edited',
      'out/a*': 'runs/1/out/a_',
      'out/a?': 'runs/1/out/a_-2',
      'out/added': 'runs/1/out/added',
    });
  });

  test('fails with the failure of the store', async () => {
    // Rejects at the first file, and the caller has to see that very error and not a partial list.
    const store = { putFile: () => Promise.reject(new Error('disk full')) };
    await expect(captureChanges(folder, before, { store })).rejects.toThrow('disk full');
  });
});

// Here inputs do count, unlike in a capture. A folder stands for the files in it, and the removed
// one is not among them.
test.each([
  ['a changed file', 'edited', ['edited']],
  ['a file as it was', 'kept', []],
  ['a folder', 'inputs', ['inputs/added', 'inputs/edited']],
])('changes since then: %s', async (_, path, changed) => {
  expect(await changedSince(folder, path, { before })).toEqual(changed);
});
