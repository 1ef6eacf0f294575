/*
 * Runs the store on a real temporary folder, made anew for each test and deleted after it. The
 * tests follow a record from writing to reading, then put bytes of their own at the paths that the
 * store names, to see which check in read answers.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { sha256, writeOnce } from './files.ts';
import { type PrivateRecord, recordFormat } from './private-record.ts';
import { RecordStore } from './record-store.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'record-store-'));
});
afterEach(() => rm(folder, { recursive: true }));

describe('the record store', () => {
  const record: PrivateRecord = {
    format: recordFormat,
    type: 'sylvent.conversation-break',
    author: { kind: 'human', name: 'User' },
    time: '2026-01-02T03:04:05.000Z',
    replaces: [],
    cites: [],
    body: { a: 1, b: 2 },
  };

  test('names a record by its bytes and keeps it once', async () => {
    const store = new RecordStore(folder);
    const id = await store.write(record);
    expect(await store.write({ ...record })).toBe(id);
    expect(id).toBe(sha256(await readFile(store.file(id))));
    expect(await store.read(id)).toEqual(record);
    // The order of the keys in the body counts: other bytes give another id, hence two records.
    expect(await store.write({ ...record, body: { b: 2, a: 1 } })).not.toBe(id);
    expect(await store.ids()).toHaveLength(2);
  });

  test('tells a damaged record from one of another format', async () => {
    const store = new RecordStore(folder);
    const id = await store.write(record);
    // The overwrite needs a file its owner may write to, whatever mode it was stored with.
    await chmod(store.file(id), 0o644);
    await writeFile(store.file(id), 'damaged');
    await expect(store.read(id)).rejects.toThrow(`记录已损坏：${id}`);

    const old = '{"format":"qel.record/2"}';
    // Its name is the true hash of its bytes, so read finds no damage, and the other format spares
    // it the validation.
    await writeOnce(store.file(sha256(old)), old);
    expect(await store.read(sha256(old))).toEqual({ format: 'qel.record/2' });
  });

  test('refuses what is no record id', async () => {
    const store = new RecordStore(folder);
    await expect(store.has('../secret')).rejects.toThrow('记录号无效。');
    // This id is well formed, so the failure comes from reading a file that does not exist.
    await expect(store.read('a'.repeat(64))).rejects.toMatchObject({ code: 'ENOENT' });
  });
});
