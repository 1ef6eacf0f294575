/*
 * Checks what a material's node shows and when it counts as pending. Each test fills a fresh
 * in-memory research with records and file texts, then reads the node back through the view.
 * Records and files are both named by small numbers, and `put` returns the handle of the version
 * it wrote, which later records cite. Several tests change the research after a first read, so
 * they also check that the node follows the change.
 */
import { describe, expect, test } from 'vitest';
import type { MaterialNode } from '#view/board';
import { hashOf, idOf, MemoryResearch } from './fixture.ts';

/**
 * `more` is spread last, so a case can override the defaults: `{ object: undefined }` makes a
 * material that has no file at all. The size is always 9, whatever text is stored, which is why
 * the expected contents say 9 字节.
 */
const file = (number: number, more?: object) => ({
  body: { name: `${number}.txt`, origin: '', object: hashOf(number), byteSize: 9, ...more },
});
const nodeOf = (research: MemoryResearch, number: number) =>
  research.view.node(idOf(number)) as MaterialNode;

describe('a material shows', () => {
  const what = '原始文件：1.txt\n文件大小：9 字节\nAgent 可以直接读取本机留存的文件。';
  // The columns are the name of the case, the stored text, fields that override the body, and the
  // content and material details that are expected.
  test.each<[string, string | null | undefined, object, string, object]>([
    ['its text', '正文', {}, '正文', { local: true }],
    ['what it is when it holds no text', null, {}, what, { local: true, textless: true }],
    [
      'that its file is elsewhere',
      undefined,
      {},
      '材料：1.txt，9 字节。字节不在本机。',
      { local: false },
    ],
    [
      'where its file is from',
      undefined,
      { origin: 'a.org' },
      '材料：1.txt，9 字节。字节不在本机，来源：a.org。',
      { local: false },
    ],
    [
      'that it is known by name only',
      undefined,
      { object: undefined, origin: 'doi' },
      '材料：1.txt。还没有原件，只有标识：doi。',
      { local: false, unfetched: true },
    ],
  ])('%s', (_, text, body, content, material) => {
    const research = new MemoryResearch();
    // Null and undefined differ here: null is stored and stands for a file that is present but
    // holds no text, while undefined stores nothing, so the file is not local.
    if (text !== undefined) research.files.set(hashOf(1), text);
    research.put(1, 'material', file(1, body));
    expect(nodeOf(research, 1)).toMatchObject({ content, material, pending: true });
  });

  test('the files of a folder, and whether all of them are here', () => {
    const research = new MemoryResearch();
    // Path and file key are the same here; the key is what leads from an entry to its hash in
    // `files`.
    const entries = ['a.csv', 'b/c.csv'].map((path) => ({ path, file: path }));
    const body = { name: '数据', byteSize: 7, directory: { entries } };
    research.put(1, 'material', { body, files: { 'a.csv': [hashOf(1)], 'b/c.csv': [hashOf(2)] } });
    // Only one of the two files is here, so the folder is not local yet. An empty text will do,
    // since presence counts and not content.
    research.files.set(hashOf(1), '');
    const material = { id: idOf(1), filename: '数据', directory: true, byteSize: 7, local: false };
    expect(nodeOf(research, 1)).toMatchObject({
      content: '目录：数据\n\n- a.csv\n- b/c.csv',
      material,
    });
    research.files.set(hashOf(2), '');
    // Writing to the map does not announce anything by itself; naming the file as changed lets the
    // node that was read above be worked out anew.
    research.derived.change([`file:${hashOf(2)}`]);
    expect(nodeOf(research, 1).material.local).toBe(true);
  });
});

describe('a paper shows the beginning of its reading copy', () => {
  // The first three filled lines of page 1 form the beginning, so 其他, the fourth, is left out, and
  // so is all that follows the marker of page 2.
  const text = '<!-- page 1 -->\n题目\n\n作者\n单位\n其他\n<!-- page 2 -->\n第二页';
  const time = '2026-01-01T00:00:00Z';

  test('as long as there is one', () => {
    const research = new MemoryResearch();
    // The paper itself gets the same text, which is what its node falls back to once both copies
    // are gone.
    for (const number of [1, 2, 3]) research.files.set(hashOf(number), text);
    const paper = research.put(1, 'material', file(1));
    // A copy has to cite the paper as `derived-from` and also be outlined as derived. Both copies
    // share `time`, so only `createdAt` can tell which is newer.
    const copy = { cites: [['derived-from', paper]], outline: { derived: true }, time } as const;
    const derivation = { method: 'pdf-text', pages: 12, issues: ['a'] };
    research.put(2, 'material', { ...file(2, { derivation }), ...copy, createdAt: '2026-01-02' });
    research.put(3, 'material', { ...file(3, { derivation }), ...copy, createdAt: '2026-01-01' });
    const { content, material } = nodeOf(research, 1);
    expect(content).toBe('题目 作者 单位\n\n12 页，阅读副本 2.txt，1 处问题待核对。');
    expect(material.readingCopy).toEqual({
      id: idOf(2),
      name: '2.txt',
      sha256: hashOf(2),
      byteSize: 9,
      ...derivation,
    });
    // The newest copy goes first, so the older one has to take its place.
    research.remove(2);
    expect(nodeOf(research, 1).material.readingCopy?.id).toBe(idOf(3));
    research.remove(3);
    expect(nodeOf(research, 1).content).toBe(text);
  });

  test('and its abstract, unless the bibliography has one', () => {
    const research = new MemoryResearch();
    const abstract = 'We measure how long it takes until a record of years can be read.';
    // The abstract is what stands between its heading and the heading of the first section.
    research.files.set(hashOf(2), `<!-- page 1 -->\nAbstract\n${abstract}\n1 Introduction\n`);
    const paper = research.put(1, 'material', file(1));
    const cites = [['derived-from', paper]] as const;
    research.put(2, 'material', { ...file(2), cites, outline: { derived: true } });
    expect(nodeOf(research, 1).material.abstract).toBe(abstract);
    // A second version of the paper brings its own abstract, which wins over the one found in the
    // copy and is shown without the spaces around it.
    research.put(1, 'material', file(1, { bibliography: { abstract: ' 已有摘要 ' } }));
    expect(nodeOf(research, 1).material.abstract).toBe('已有摘要');
  });
});

describe('a material is pending', () => {
  const cite = (record: string) => ({ cites: [['source', record]] }) as const;
  // The material's version handle is passed to each case, which builds the citations that should
  // or should not count.
  test.each<[string, boolean, (research: MemoryResearch, material: string) => void]>([
    ['when nothing cites it', true, () => {}],
    [
      'not when a card does',
      false,
      (research, material) => research.put(2, 'card', cite(material)),
    ],
    [
      'when only an old version of a card does',
      true,
      (research, material) => {
        research.put(2, 'card', cite(material));
        // The new version cites nothing, and only current versions count, so the citation in the
        // first one no longer matters.
        research.put(2, 'card');
      },
    ],
    [
      'when the card that does is removed',
      true,
      (research, material) => {
        research.put(2, 'card', cite(material));
        research.remove(2);
      },
    ],
    [
      'when only a run that goes on does',
      true,
      (research, material) => research.put(2, 'execution-start', cite(material)),
    ],
    [
      'when only its copy does',
      true,
      (research, material) => research.put(2, 'material', cite(material)),
    ],
    [
      'not when its copy is cited in turn',
      false,
      (research, material) => {
        // Use is passed along a chain: card 3 cites copy 2, which cites material 1, so material 1
        // is in use as well.
        research.put(3, 'card', cite(research.put(2, 'material', cite(material))));
      },
    ],
  ])('%s', (_, isPending, prepare) => {
    const research = new MemoryResearch();
    prepare(research, research.put(1, 'material', file(1)));
    // The node leaves `pending` out instead of setting it to false, so false is expected as
    // undefined.
    expect(nodeOf(research, 1).pending).toBe(isPending || undefined);
  });
});
