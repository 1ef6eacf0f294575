/*
 * Checks how stored bytes are placed as an input, when a copy already there is kept, and what is
 * refused. Each test has a new home with an object store that holds `bytes`, while the work folder
 * does not exist until a test or the placing itself makes it. Most go through `ensureProvided`,
 * which hands over to `provide` when a copy is needed.
 */
import { lstat, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { ObjectStore } from '#core/object-store';
import { sha256 } from '#system/digest';
import { ensureProvided, provide } from './provide.ts';

const hash = sha256('bytes');
const path = 'inputs/数据/a.txt';

let home: string;
let folder: string;
let target: string;
let store: ObjectStore;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'provide-'));
  folder = join(home, 'work');
  target = join(folder, path);
  store = new ObjectStore({ directories: [join(home, 'objects')], staging: join(home, 'staging') });
  await store.put(Buffer.from('bytes'));
});
afterEach(() => rm(home, { recursive: true }));

/**
 * 5 is the length of `bytes`, the size by which a copy already there is judged.
 */
const ensure = () => ensureProvided(store, hash, { folder, path, byteSize: 5 });

describe('an input of a run', () => {
  // None of these passes as a finished copy: the empty file has size 0 instead of 5, and `lstat`
  // sees the folder and the link as no regular file.
  test.each([
    ['nothing', async () => {}],
    ['a file cut short by a crash', () => writeFile(target, '')],
    ['a folder', () => mkdir(join(target, 'a'), { recursive: true })],
    ['a link', () => symlink(home, target)],
  ])('is placed where there was %s', async (_, leave) => {
    await mkdir(dirname(target), { recursive: true });
    await leave();
    expect(await ensure()).toBe(target);
    expect((await lstat(target)).isFile()).toBe(true);
    expect(await readFile(target, 'utf8')).toBe('bytes');
  });

  test('that has its size is left alone', async () => {
    await mkdir(dirname(target), { recursive: true });
    // Five bytes with other content: they survive because only the size is compared.
    await writeFile(target, '12345');
    expect(await ensure()).toBe(target);
    expect(await readFile(target, 'utf8')).toBe('12345');
  });

  test('is never placed through a link that a run left in place of a folder', async () => {
    await mkdir(join(home, 'elsewhere/数据'), { recursive: true });
    await writeFile(join(home, 'elsewhere/数据/a.txt'), 'precious');
    await mkdir(folder);
    await symlink(join(home, 'elsewhere'), join(folder, 'inputs'));
    await expect(ensure()).rejects.toThrow('不读取符号链接。');
    // `provide` is called directly as well, since it must check the parent folders itself before
    // it removes anything at the target.
    await expect(provide(store, hash, { folder, path })).rejects.toThrow('不读取符号链接。');
    expect(await readFile(join(home, 'elsewhere/数据/a.txt'), 'utf8')).toBe('precious');
  });

  test('that is damaged is refused, also the second time', async () => {
    const stored = (await store.find(hash)) as string;
    await rm(stored);
    // The same length as the right bytes, so only the digest tells them apart.
    await writeFile(stored, 'BYTES');
    await expect(ensure()).rejects.toThrow(`输入的字节已损坏：${hash}`);
    // Had the first attempt left its bad copy behind, its five bytes would now pass the size check
    // and be handed out as the input.
    await expect(ensure()).rejects.toThrow(`输入的字节已损坏：${hash}`);
  });

  test('that is not on this computer is refused, and nothing is written', async () => {
    const other = sha256('other');
    const placing = provide(store, other, { folder, path });
    await expect(placing).rejects.toThrow(`输入的字节不在本机：${other}`);
    // The store is asked before any folder is made, so not even the work folder appears.
    await expect(lstat(folder)).rejects.toMatchObject({ code: 'ENOENT' });
  });

  test('has a name that every system can hold, even when it is there already', async () => {
    await mkdir(join(folder, 'inputs'), { recursive: true });
    // This file already has the expected size, so the refusal shows that the name is checked
    // before the copy is looked at.
    await writeFile(join(folder, 'inputs/a?'), 'bytes');
    const placing = ensureProvided(store, hash, { folder, path: 'inputs/a?', byteSize: 5 });
    await expect(placing).rejects.toThrow('工作区路径包含 Windows 或跨平台非法字符：inputs/a?');
  });
});
