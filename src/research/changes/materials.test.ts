/*
 * These tests drive `addMaterial` against a real project folder, with readers that hand back the
 * bytes of a file as its text. `open` makes a fresh project for each test, and its `add` and
 * `filesOf` carry most of the work: one stores a material, the other tells which paths its record
 * points to. The expectations thus cover where files land, what a record holds, and what remains
 * on disk after a refusal or a failed reading.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { DocumentReaders } from '#research/document-readers';
import { ResearchProject } from '#research/fixture';
import { officeMediaTypes } from '#rules/file-kinds';
import type { MaterialNode } from '#view/board';
import { type AddedMaterial, addMaterial, type MaterialInput } from './materials.ts';

/**
 * The first bytes decide the kind: `pdf` starts with a PDF signature and `docx` with that of a ZIP
 * archive, while `text` matches neither and is never given to a reader.
 */
const text = Buffer.from('text');
const pdf = Buffer.from('%PDF-1.7 paper');
const docx = Buffer.from('PK\x03\x04 word/document.xml');
const web = 'https://example.org/a';

/** They take the bytes of a file for its text. */
const readers: DocumentReaders = {
  readPaper: async (bytes) => ({
    text: `${bytes}`,
    structure: Buffer.from('{}'),
    derivation: { method: 'pdf-text', pages: 1 },
  }),
  readOffice: async (bytes, { kind }) => ({
    text: `${bytes}`,
    derivation: { method: `sylvent.office-${kind}` },
  }),
  // Only `docx` above contains `word/`, so it alone is taken for an Office document.
  sniffOfficeKind: async (bytes) => (`${bytes}`.includes('word/') ? 'docx' : null),
};

/**
 * `more` is spread last, so a test can replace a single reader and keep the others.
 */
async function open(more: Partial<DocumentReaders> = {}) {
  const project = await ResearchProject.create();
  const research = await project.openResearch({ readers: { ...readers, ...more } });
  const add = (input: MaterialInput) =>
    addMaterial(research, input) as Promise<AddedMaterial & MaterialNode>;
  /** The files of a material by the keys of its record. */
  const filesOf = async (id: string) => {
    // References to other records, such as `derived-from`, are dropped here because their targets
    // are not files.
    const { refs } = await research.native(id);
    return Object.fromEntries(
      refs.flatMap(({ key, target }) => (target.kind === 'file' ? [[key, target.path]] : [])),
    );
  };
  return { project, research, add, filesOf };
}

test('every file gets the place and the type of its kind', async () => {
  const { project, research, add } = await open();
  await project.write('data/here.csv', '1');
  await project.write('inputs/given.csv', '2');
  const here = (path: string) => join(project.directory, path);
  const unknown = 'application/octet-stream';
  const paper = { name: '输入/输出', bibliography: { year: 2017 }, bytes: pdf };
  // The slash in the first name survives in the title, because a bibliography marks it as the
  // title of a paper, and turns into `_` only in the filename. The second is filed as a paper for
  // its `.PDF` ending, yet its bytes are no PDF, so its type stays unknown. In the last, the
  // declared type wins over the sniffed one, but the extension still follows the bytes.
  const cases: [MaterialInput, path: string, mediaType: string][] = [
    [paper, 'papers/输入_输出.pdf', 'application/pdf'],
    [{ name: 'C:\\a\\no.PDF', bytes: text }, 'papers/no.PDF', unknown],
    [{ name: '报告', bytes: docx }, 'materials/报告.docx', officeMediaTypes.docx],
    [{ name: 'a.csv', bytes: text }, 'materials/a.csv', 'text/csv'],
    [{ name: 'A page: 标题', bytes: text, origin: web }, 'materials/a-page.md', unknown],
    [{ name: 'a.csv', file: here('data/here.csv') }, 'data/here.csv', 'text/csv'],
    [{ name: '数据', file: here('inputs/given.csv') }, 'materials/数据.csv', 'text/csv'],
    [{ name: 'a', mediaType: 'text/plain', bytes: docx }, 'materials/a.docx', 'text/plain'],
  ];
  for (const [input, path, mediaType] of cases) {
    const { id } = await add(input);
    // The array must match in length too: the reading copy of a paper is a record of its own and
    // adds no reference to the original.
    expect((await research.native(id)).refs).toMatchObject([{ target: { path, mediaType } }]);
  }
});

test('the text of a paper is stored with it, and then its corrected text', async () => {
  const { project, research, add, filesOf } = await open();
  const paper = await add({ name: 'Deep Nets.pdf', bytes: pdf, origin: 'arXiv:1706.03762' });
  const copy = paper.material.readingCopy;
  expect(copy).toMatchObject({ name: 'Deep Nets.pdf.md', method: 'pdf-text', pages: 1 });
  // The folder comes from the filename without its extension: `papers/Deep Nets.pdf` gives
  // `deep-nets`.
  const folder = 'papers/.parsed/deep-nets';
  expect(await filesOf(`${copy?.id}`)).toEqual({
    content: `${folder}/reading.md`,
    structure: `${folder}/structure.json`,
  });
  // The stored text equals the PDF only because the fake reader returns its input.
  expect(await readFile(join(project.directory, folder, 'reading.md'))).toEqual(pdf);
  // `readingInput` is what selects the `-proofread` name, so the first reading is not overwritten.
  // No structure is passed, hence the single file below.
  const corrected = await add({
    name: '校订.md',
    bytes: text,
    derivedFrom: paper.record,
    derivation: { method: 'vision', model: 'm' },
    readingInput: copy?.id,
  });
  // Adding a reading copy returns the node of its original, which now shows the corrected copy.
  expect(corrected).toMatchObject({ id: paper.id, material: { readingCopy: { model: 'm' } } });
  expect(await filesOf(`${corrected.material.readingCopy?.id}`)).toEqual({
    content: `${folder}/reading-proofread.md`,
  });
  // The page image lands beside the readings only with the type `image/png` and a page in the
  // locator of its source.
  const page = { name: 'p.png', mediaType: 'image/png', bytes: text };
  const image = await add({ ...page, source: { id: paper.id, locator: { page: 7 } } });
  expect(await filesOf(image.id)).toEqual({ content: `${folder}/pages/page-007.png` });
  expect([...research.context.records.values()].map(({ body }) => body.origin)).toContainEqual({
    kind: 'publication',
    uri: 'arXiv:1706.03762',
  });
});

test('a paper that cannot be read is stored all the same', async () => {
  const stop = new AbortController();
  // Without a signal this fails as a damaged file would; with one it aborts in the middle of the
  // reading.
  const readPaper: DocumentReaders['readPaper'] = async (_, { signal }) => {
    if (signal) stop.abort(new Error('stopped'));
    throw signal?.reason ?? new Error('damaged');
  };
  const { research, add } = await open({ readPaper });
  const { warning, material } = await add({ name: 'a.pdf', bytes: pdf });
  expect(warning).toBe('原件已保存，阅读副本未生成：damaged');
  expect(material).toMatchObject({ local: true, mediaType: 'application/pdf' });
  // The signal fires after `b.pdf` was saved, so its original stays although the call rejects. For
  // `c.pdf` the signal is aborted from the start and nothing is saved.
  await expect(add({ name: 'b.pdf', bytes: pdf, signal: stop.signal })).rejects.toThrow('stopped');
  await expect(add({ name: 'c.pdf', bytes: pdf, signal: stop.signal })).rejects.toThrow('stopped');
  const titles = [...research.context.records.values()].map(({ body }) => body.title);
  expect(titles.sort()).toEqual(['a.pdf', 'b.pdf']);
});

test('the research goes on while a paper is read', async () => {
  // The promise runs its executor at once, so `read` is the real resolver before anything calls
  // it.
  let read = () => {};
  const reading = new Promise<void>((resolve) => {
    read = resolve;
  });
  const { add } = await open({
    readPaper: async () => {
      await reading;
      return { text: 'late', derivation: { method: 'pdf-text' } };
    },
  });
  const paper = add({ name: 'a.pdf', bytes: pdf });
  // This would wait forever if the first paper were read inside the queue, since `read` is called
  // only afterwards.
  await add({ name: 'meanwhile', bytes: text });
  read();
  expect((await paper).material.readingCopy?.name).toBe('a.pdf.md');
});

test('a folder is stored without its secrets and what can be built again', async () => {
  const { project, research, add, filesOf } = await open();
  // `.venv` is not among the names that `isPrivate` matches; leaving it out is up to `listFiles`.
  const files = ['b/2.csv', 'a.csv', '.env.local', 'b/.env', '.ssh/id', '.venv/pyvenv.cfg'];
  for (const name of files) {
    await project.write(`data/${name}`, name);
    await project.write(`inputs/given/${name}`, name);
  }
  // Keys are numbered in byte order of the paths, so `a.csv` comes first although it was written
  // second.
  const entries = [
    { path: 'a.csv', file: 'file-1' },
    { path: 'b/2.csv', file: 'file-2' },
  ];
  // Files under `data` stay where they are, whereas those under `inputs` are copied to a folder
  // named after the title.
  const cases = [
    ['data', 'data'],
    ['inputs/given', 'materials/my-set'],
  ];
  for (const [folder = '', place] of cases) {
    const { id } = await add({ name: 'My set', directory: join(project.directory, folder) });
    expect((await research.native(id)).body.directory).toMatchObject({ entries });
    expect(await filesOf(id)).toEqual({
      'file-1': `${place}/a.csv`,
      'file-2': `${place}/b/2.csv`,
    });
  }
  // A folder that does not exist is reported like an empty one.
  const missing = add({ name: 'a', directory: join(project.directory, 'missing') });
  await expect(missing).rejects.toThrow('文件夹里没有可以收存的文件。');
});

test('a folder with a name that no record can hold is refused before it is copied', async () => {
  const { project, add } = await open();
  // `a` is a valid name and sorts first, so it would already be copied if names were checked one
  // file at a time.
  for (const name of ['a', 'b\\c']) await project.write(`inputs/set/${name}`, name);
  const before = await project.files();
  const folder = add({ name: 'a', directory: join(project.directory, 'inputs/set') });
  await expect(folder).rejects.toMatchObject({ code: 'E_PATH' });
  expect(await project.files()).toEqual(before);
});

test('a material that was known by its origin only gets its abstract, then its paper', async () => {
  const { add, filesOf } = await open();
  const { id } = await add({ name: '论文', origin: web });
  const abstract = { mediaType: 'text/markdown', bytes: text, bibliography: { year: 2017 } };
  await add({ fills: id, ...abstract });
  // Having an abstract counts as having an original unless `replaceAbstract` is set.
  await expect(add({ fills: id, bytes: pdf })).rejects.toThrow('这份材料已经有原件。');
  // The refused call adds no version: origin, abstract and paper make three. The new file takes
  // over the key `content`, so the abstract drops out of the references.
  const paper = await add({ fills: id, bytes: pdf, replaceAbstract: true });
  expect(paper).toMatchObject({
    id,
    version: 3,
    title: '论文',
    material: { origin: web, bibliography: { year: 2017 }, readingCopy: { name: '论文.md' } },
  });
  expect(await filesOf(id)).toEqual({ content: 'papers/论文.pdf' });
});

test('what is incomplete is refused before anything is written', async () => {
  const { project, add } = await open();
  const { id } = await add({ name: 'a', bytes: text });
  const before = Object.keys(await project.files());
  // Each input fails at a different check. The last has valid bytes, but its derivation is
  // described before its content is archived, so the missing model stops it in time.
  const cases: [MaterialInput, message: string][] = [
    [{ name: 'folder/', bytes: text, fills: id }, '这份材料已经有原件。'],
    [{ name: ' ', bytes: text }, '材料需要名称。'],
    [{ name: 'a', origin: ' ' }, '没有原件时需要来源标识。'],
    [
      { name: 'a', bytes: pdf, derivedFrom: id, derivation: { method: 'vision' } },
      'vision 阅读副本需要写明模型（model）。',
    ],
  ];
  for (const [input, message] of cases) await expect(add(input)).rejects.toThrow(message);
  expect(Object.keys(await project.files())).toEqual(before);
});
