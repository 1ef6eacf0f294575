/*
 * Checks where the list of machines is kept and how `prepareCatalog` brings it there from its old
 * place. Each test gets a fresh `Home`, lays out files in it, runs `prepare` and compares names
 * and contents afterwards. The last test moves no files: it only looks at the paths that
 * `userCatalog` works out for a setting and a platform.
 */
import { lstat, mkdir, symlink } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { sha256 } from '#system/digest';
import { prepareCatalog, projectCatalog, userCatalog } from './compute-catalog.ts';
import { Home } from './fixture.ts';

let home: Home;
beforeEach(async () => {
  home = await Home.create();
});
afterEach(() => home.remove());

describe('the list of machines', () => {
  const legacy = '.sylvent/compute.json';
  const file = '.sylvent/compute/catalog.json';
  const marker = '.sylvent/compute/.catalog.json.migrated';
  // The name of the backup comes from the digest of the old content, so a test can know it
  // beforehand.
  const backup = `.sylvent/compute/legacy-${sha256('old')}.json`;
  const prepare = () => prepareCatalog(projectCatalog(home.directory));
  const listFiles = async () => (await home.list()).filter((name) => /json/.test(name));

  test.each<[string, Record<string, string>, Record<string, string>]>([
    ['is moved from where older versions had it', { [legacy]: 'old' }, { [file]: 'old' }],
    ['stays where it is', { [file]: 'new' }, { [file]: 'new' }],
    ['was copied by hand', { [legacy]: 'old', [file]: 'old' }, { [file]: 'old' }],
    [
      'was made anew: the old one is kept',
      { [legacy]: 'old', [file]: 'new' },
      { [file]: 'new', [backup]: 'old' },
    ],
    ['is nowhere yet', {}, {}],
  ])('%s', async (_, before, after) => {
    for (const [name, text] of Object.entries(before)) await home.write(name, text);
    // Two runs at once must both succeed and leave what a single one would.
    await Promise.all([prepare(), prepare()]);
    // The whole list is compared, which also shows that the old file is gone. The marker is
    // expected in every case, even when there was no list to move.
    expect(await listFiles()).toEqual([marker, ...Object.keys(after)].sort());
    for (const [name, text] of Object.entries(after)) {
      expect(await home.read(name)).toBe(text);
    }
  });

  test("is moved once: whatever takes the old place later is not Sylvent's", async () => {
    await home.write(legacy, 'old');
    await prepare();
    expect((await lstat(home.path(file))).mode & 0o777).toBe(0o600);
    // The table above has the same pair of files without a marker, and there the old one becomes a
    // backup. Here the marker is already set, so the file must stay untouched.
    await home.write(legacy, 'another');
    await prepare();
    expect(await home.read(file)).toBe('old');
    expect(await home.read(legacy)).toBe('another');
  });

  test.each<[string, () => Promise<unknown>, RegExp]>([
    ['its folder is a link', () => link('.sylvent/compute'), /^算力配置目录必须是实际文件夹/],
    [
      'it is a folder',
      () => mkdir(home.path(file), { recursive: true }),
      /^算力配置必须是普通文件/,
    ],
    ['the old one is a link', () => link(legacy), /^旧算力配置必须是普通文件/],
    [
      'the place for the old one is taken',
      async () => {
        await home.write(legacy, 'old');
        await home.write(file, 'new');
        await home.write(backup, 'mine');
      },
      /^旧算力配置的备份位置已被占用/,
    ],
  ])('is refused when %s, and nothing is moved', async (_, arrange, message) => {
    await arrange();
    const before = await home.list();
    await expect(prepare()).rejects.toThrow(message);
    // New entries are allowed, but every name that was there before must still be there.
    expect(await home.list()).toEqual(expect.arrayContaining(before));
  });

  // The two empty files are written for the sake of their folders: the link needs a folder to
  // point to, and `.sylvent` to stand in.
  async function link(name: string): Promise<void> {
    await home.write('elsewhere/a', '');
    await home.write('.sylvent/a', '');
    await symlink(home.path('elsewhere'), home.path(name));
  }
});

test('the user can keep the list elsewhere; on Windows it gets a folder of its own', () => {
  const at = (SYLVENT_COMPUTE: string, platform: NodeJS.Platform) =>
    userCatalog({ SYLVENT_COMPUTE }, { platform });
  const standard = userCatalog({});
  // A detour through `..` still leads to the standard place, so the result is the same, its folder
  // included.
  expect(at(`${standard.directory}/../compute/catalog.json`, 'linux')).toEqual(standard);
  expect(at('/data/gpus.json', 'linux')).toEqual({ file: '/data/gpus.json' });
  const own = { file: 'D:\\.sylvent-compute\\gpus.json', directory: 'D:\\.sylvent-compute' };
  // The file goes into a subfolder beside the given path, and the given path becomes the old place
  // to move from.
  expect(at('D:\\gpus.json', 'win32')).toEqual({ ...own, legacy: 'D:\\gpus.json' });
  // A path already inside such a folder is kept: it is not nested again, and there is no old
  // place.
  expect(at(own.file, 'win32')).toEqual(own);
});
