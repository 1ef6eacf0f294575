/*
 * Tests how YarexObjects finds files by content in a folder on disk, and how it notices that they
 * went or came back. openObjects gathers each hash given to onChange in a list, so a test can
 * check both what was reported and how often. Hashes are those of the short texts that the tests
 * write.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sha256 } from '#system/digest';
import { identityOf, openContent } from '#yarex4/content/fixture';
import { YarexObjects } from './file-index.ts';

const hash = sha256('text');

async function openObjects() {
  const { tree, content } = await openContent();
  const changes: string[] = [];
  const objects = new YarexObjects({ content }, { onChange: (changed) => changes.push(changed) });
  const file = (path: string) => join(tree.directory, path);
  return { tree, objects, changes, file };
}

test('a file is found by what it holds, wherever the user moves it', async () => {
  const { tree, objects, changes, file } = await openObjects();
  const stored = await objects.put(Buffer.from('text'), { filename: 'a.txt' });
  expect(stored).toEqual({ sha256: hash, byteSize: 4, path: 'materials/a.txt' });
  expect(await objects.find(hash)).toBe(file('materials/a.txt'));

  await tree.remove('materials');
  await tree.write('b/c.txt', 'text');
  // The file moved but was never without a copy: its place goes from one path to another, not to
  // null, so this counts as no change.
  expect(await objects.allVerified()).toBe(true);
  expect(await objects.find(hash)).toBe(file('b/c.txt'));
  expect((await objects.read(hash)).toString()).toBe('text');
  expect([objects.own(), changes]).toEqual([[hash], []]);
});

test('a file that went is missed at once, and seen again within seconds of its return', async () => {
  // Only Date is faked, because the rest between searches is measured with it; file access and
  // timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { tree, objects, changes, file } = await openObjects();
  await tree.write('a.txt', 'text');
  await objects.putFile(file('a.txt'));
  // allVerified looks only after files whose place was noted, and putFile alone notes none for a
  // new hash.
  await objects.find(hash);

  // Also four bytes long, so the size cannot give the change away.
  await tree.write('a.txt', 'tex2');
  await tree.remove('.sylvent/state/content');
  // The first call finds the copy gone and the second has nothing new to tell, as the first reset
  // the flag.
  expect([await objects.allVerified(), await objects.allVerified()]).toEqual([false, true]);
  expect([await objects.find(hash), changes]).toEqual([null, [hash]]);
  await expect(objects.read(hash)).rejects.toMatchObject({
    code: 'U_CONTENT_ABSENT',
    message: `原件不在本机或未通过核验：${hash}`,
  });

  await tree.write('b.txt', 'text');
  await vi.waitFor(async () => {
    // Ten seconds is the shortest rest between two searches. allVerified does not wait for the
    // search it starts, so a later try may be the one that reports the return.
    vi.setSystemTime(Date.now() + 10_000);
    expect(await objects.allVerified()).toBe(false);
  });
  expect([await objects.find(hash), changes]).toEqual([file('b.txt'), [hash, hash]]);
});

test('what is known of a file grows, but its size stays', async () => {
  const { objects } = await openObjects();
  const target = { ...identityOf('text'), path: 'a.txt' };
  objects.register(target);
  expect(objects.register({ ...identityOf('text'), mediaType: 'text/plain' })).toEqual({
    ...target,
    mediaType: 'text/plain',
  });
  // Sizes are compared before anything is stored, so the refused target leaves the known one at 4
  // bytes.
  expect(() => objects.register({ ...target, size: 5 })).toThrow('同一文件摘要对应不同大小。');
  expect(objects.targets.get(hash)?.size).toBe(4);
});

test.each(['', 'x'.repeat(64), sha256('other')])('nobody has the file %j', async (unknown) => {
  // Nothing is registered here, so find ends at its first lookup without searching the folder.
  const { objects } = await openObjects();
  expect([await objects.find(unknown), await objects.intact(unknown)]).toEqual([null, false]);
});
