/*
 * Exercises `documentReaders` with small files from the fixtures: the text and issues of a paper,
 * the fallback from another parser, and the kinds of Office documents. The tests share one reader,
 * which is stopped once after the last of them.
 */
import { afterAll, expect, test } from 'vitest';
import { documentReaders } from './document-readers.ts';
import { createOffice, createPdf } from './fixture.ts';

afterAll(() => documentReaders.stop());

/**
 * The empty second page keeps its marker and its place in the count of 3, and brings an issue of
 * its own.
 */
const paper = createPdf(['Hello (world)', '', '温度梯度越大，结果越稳定。']);
const environment = {};

test('a paper is read page by page, and what is missing is told', async () => {
  expect(await documentReaders.readPaper(paper, { environment })).toEqual({
    text: `<!-- page 1 -->
Hello (world)

<!-- page 2 -->

<!-- page 3 -->
温度梯度越大，结果越稳定。
`,
    derivation: {
      method: 'pdf-text',
      tool: expect.stringMatching(/^PDF\.js \d/),
      pages: 3,
      issues: [
        expect.stringContaining('只抽取文字层'),
        '第 2 页没有文字层（可能是扫描页或整页图片），内容没有抽出来。',
      ],
    },
  });
});

test('a parser that is not there is replaced, and that is told', async () => {
  const notes: string[] = [];
  const { derivation } = await documentReaders.readPaper(paper, {
    environment: { SYLVENT_PAPER_PARSER: 'mineru' },
    onFallback: (note) => notes.push(note),
  });
  expect(notes).toEqual(['MinerU 本机运行环境未安装；已退回 PDF.js 文字层。']);
  // The fallback note comes last among the issues, in the same words that the callback got.
  expect(derivation.issues?.slice(-1)).toEqual(notes);
});

test.each(['docx', 'xlsx', 'pptx'] as const)(
  'a %s document is known by what it holds',
  async (kind) => {
    // Sniffing gets the bytes alone, so no file name can give the kind away.
    const bytes = createOffice(kind, { 'main.xml': '' });
    expect(await documentReaders.sniffOfficeKind(bytes)).toBe(kind);
    const { derivation } = await documentReaders.readOffice(bytes, { kind, name: 'a' });
    expect(derivation.method).toBe(`sylvent.office-${kind}`);
  },
);

test.each([
  ['a paper', paper],
  ['half a document', createOffice('docx', { 'main.xml': '' }).subarray(0, 300)],
  ['nothing', new Uint8Array()],
])('%s is no Office document', async (_, bytes) => {
  // The same bytes are treated in two ways: sniffing answers null, whereas reading rejects.
  expect(await documentReaders.sniffOfficeKind(bytes)).toBeNull();
  await expect(documentReaders.readOffice(bytes, { kind: 'docx', name: 'a' })).rejects.toThrow(
    '文档已损坏，或不是 Office 文档',
  );
});
