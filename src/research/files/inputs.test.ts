/*
 * Tests which path an agent or a run is given for cards, materials, folders and papers.
 * openWorkplaces offers the same research two workplaces: the project folder, where the user's own
 * files are answered, and a separate run folder, which gets copies. Answered paths are relative to
 * the workplace, and read joins them to a folder again to check what lies there.
 */
import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256 } from '#core/files';
import { openResearch } from '#research/records/references/fixture';
import { provideNode, provideReadingCopy } from './inputs.ts';

async function openWorkplaces() {
  const opened = await openResearch();
  const { directory } = opened.research;
  // Beside the project folder and not the same as it, so InputPlaces never answers with the user's
  // own files here.
  const workspace = join(directory, '../run');
  const read = (path: string | null, folder = workspace) =>
    readFile(join(folder, path ?? ''), 'utf8');
  return {
    ...opened,
    inProject: { workspace: directory, stagingDir: join(directory, 'inputs/turn') },
    inRun: { workspace },
    read,
  };
}

test('a card is a text that stays as it was', async () => {
  const { research, saveCard, inRun, read } = await openWorkplaces();
  const { record } = await saveCard('A');
  const path = await provideNode(research, { record, content: 'text' }, inRun);
  // The name comes from the record's id and not from its text, so the second call below, with
  // other content, meets the first file and leaves it alone.
  expect(path).toBe(`inputs/cards/${sha256(record).slice(0, 16)}.md`);
  expect(await provideNode(research, { record, content: 'draft' }, inRun)).toBe(path);
  expect(await read(path)).toBe('text');
  // The mask drops the bits for the file type; what remains is read permission for the owner only.
  expect((await lstat(join(inRun.workspace, path ?? ''))).mode & 0o777).toBe(0o400);
});

test('a material is the file of the user, or a copy elsewhere', async () => {
  const { research, save, archive, inProject, inRun, read } = await openWorkplaces();
  const file = await archive('words', { preferredPath: 'notes/a.txt' });
  const { record } = await save('material', { title: 'A/B?', content: 'content' }, [file]);
  const node = { record, content: '' };
  // No copy is made in the project folder: the answer is where the user keeps the file.
  expect(await provideNode(research, node, inProject)).toBe('notes/a.txt');
  const folder = `inputs/materials/${sha256(record).slice(0, 16)}`;
  const copy = await provideNode(research, node, inRun);
  // The title names the copy, with its slash replaced so that it cannot open another folder.
  expect([copy, await read(copy)]).toEqual([`${folder}/A_B_`, 'words']);

  const origin = { kind: 'publication', uri: 'https://example.org' };
  // Saved with an origin but no file, so there is nothing to provide and the answer is null.
  const named = await save('material', { title: 'Later', origin });
  expect(await provideNode(research, { record: named.record, content: '' }, inRun)).toBeNull();
});

test('a folder is that of the user while all of it is there', async () => {
  const { project, research, save, archive, inProject, inRun, read } = await openWorkplaces();
  const paths = ['a.txt', 'b/a.txt'];
  const files = [];
  // Each file holds its own path as text, so the last check can tell the two files named a.txt
  // apart.
  for (const path of paths)
    files.push(await archive(path, { key: `file-${files.length}`, preferredPath: `data/${path}` }));
  const entries = paths.map((path, index) => ({ path, file: `file-${index}` }));
  const { record } = await save(
    'material',
    { title: 'F', directory: { selection: 'all', entries } },
    files,
  );
  const node = { record, content: '' };
  // Taking each entry's path off the end of the user's path leaves one folder for both: data/a.txt
  // and data/b/a.txt both give data.
  expect(await provideNode(research, node, inProject)).toBe('data');
  const folder = `inputs/materials/${sha256(record).slice(0, 16)}`;
  expect(await provideNode(research, node, inRun)).toBe(folder);
  await project.remove('data/a.txt');
  // One missing file is enough to have the whole folder copied. The copies go to the staging
  // folder, and the path is still told from the project folder.
  expect(await provideNode(research, node, inProject)).toBe(`inputs/turn/${folder}`);
  expect(await read(`inputs/turn/${folder}/b/a.txt`, research.directory)).toBe('b/a.txt');
});

test('the text of a paper comes with its structure', async () => {
  const { research, save, archive, inProject, inRun, read } = await openWorkplaces();
  const refs = [
    await archive('text', { preferredPath: 'a.md' }),
    await archive('{}', { key: 'structure', preferredPath: 'a.json' }),
  ];
  const { id } = await save('material', { title: 'a.md', content: 'content' }, refs);
  const copy = {
    id,
    name: 'a.md',
    sha256: sha256('text'),
    byteSize: 4,
    structure: { sha256: sha256('{}'), byteSize: 2 },
  };
  expect(await provideReadingCopy(research, copy, inProject)).toEqual({
    copyPath: 'a.md',
    structurePath: 'a.json',
  });
  const copies = await provideReadingCopy(research, copy, inRun);
  // These names start with the hash of each file's content, not with that of the record as for
  // other materials.
  expect(copies).toEqual({
    copyPath: `inputs/materials/${sha256('text').slice(0, 12)}-a.md`,
    structurePath: `inputs/materials/${sha256('{}').slice(0, 12)}-paper-structure.json`,
  });
  expect([await read(copies.copyPath), await read(copies.structurePath)]).toEqual(['text', '{}']);
  expect(await provideReadingCopy(research, null, inRun)).toEqual({
    copyPath: null,
    structurePath: null,
  });
});
