/*
 * Checks the store of bytes named by their hash: where it looks, where it puts things, what it
 * refuses to return and what it may delete. Every store is built over the same temporary folders,
 * with two of its own, a read-only archive and a fallback, and the tests also write to those
 * folders directly to set up copies or damage.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { exists, sha256, shardPath, writeOnce } from './files.ts';
import { ObjectStore } from './object-store.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'object-store-'));
});
afterEach(() => rm(folder, { recursive: true }));

describe('the byte store', () => {
  const hash = sha256('bytes');
  const at = (name: string) => shardPath(join(folder, name), hash);
  const createStore = () =>
    new ObjectStore({
      directories: [join(folder, 'own'), join(folder, 'second')],
      // `bytes` has 5 bytes and goes to `own`; `more bytes` has 10 and goes to `second`.
      placement: ({ byteSize }) => join(folder, byteSize > 5 ? 'second' : 'own'),
      readOnly: [join(folder, 'archive')],
      staging: join(folder, 'staging'),
      fallback: {
        // The fallback finds nothing until a test creates the file `elsewhere`.
        find: async () => ((await exists(join(folder, 'elsewhere'))) ? 'elsewhere' : null),
      },
    });

  test('finds bytes in its own folders first, then in the archive, then elsewhere', async () => {
    const store = createStore();
    expect(await store.find(hash)).toBe(null);
    await writeFile(join(folder, 'elsewhere'), '');
    expect(await store.find(hash)).toBe('elsewhere');
    // Copies are added from the last place searched to the first, so each new one has to win over
    // those before it.
    for (const name of ['archive', 'second', 'own']) {
      await writeOnce(at(name), 'bytes');
      expect(await store.find(hash)).toBe(at(name));
    }
    // Two of its own folders hold the hash by now, yet it is listed once.
    expect(await store.own()).toEqual([hash]);
  });

  test('keeps bytes and files once, where they were placed', async () => {
    const store = createStore();
    await writeFile(join(folder, 'file'), 'bytes');
    expect(await store.putFile(join(folder, 'file'))).toEqual({ sha256: hash, byteSize: 5 });
    expect(await store.put(Buffer.from('bytes'))).toEqual({ sha256: hash, byteSize: 5 });
    const longer = await store.put(Buffer.from('more bytes'));
    expect(await store.find(longer.sha256)).toMatch(join(folder, 'second'));
    expect((await store.read(longer.sha256)).toString()).toBe('more bytes');

    await writeOnce(at('archive'), 'bytes');
    await store.putFile(join(folder, 'file'));
    // Putting bytes that the archive already holds removes the copy made earlier in the store's
    // own folder.
    expect(await exists(at('own'))).toBe(false);
    expect(await store.find(hash)).toBe(at('archive'));
  });

  test('never hands out damaged bytes', async () => {
    const store = createStore();
    await expect(store.read(hash)).rejects.toThrow(`字节不在本机：${hash}`);
    await store.put(Buffer.from('bytes'));
    expect(await store.intact(hash)).toBe(true);
    // Stored files are read-only, so the mode has to change before the content can be damaged.
    await chmod(at('own'), 0o644);
    await writeFile(at('own'), 'damaged');
    expect(await store.intact(hash)).toBe(false);
    await expect(store.read(hash)).rejects.toThrow(`字节已损坏：${hash}`);
  });

  test('drops bytes from its own folders only', async () => {
    const store = createStore();
    for (const name of ['own', 'second', 'archive']) await writeOnce(at(name), 'bytes');
    expect(await store.drop(hash)).toBe(true);
    // The first call must have removed both own copies, or this one would find another to drop.
    expect(await store.drop(hash)).toBe(false);
    expect(await store.find(hash)).toBe(at('archive'));
    // The hash becomes part of a path, so anything else is refused with an error instead of
    // answered with false.
    await expect(store.drop('../../file')).rejects.toThrow('字节哈希无效。');
  });
});
