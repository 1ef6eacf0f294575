/*
 * Extracts the text of a PDF page by page and reports where it is doubtful. `readPage` gets the
 * cleaned text of one page, `findIssues` looks over these texts for blank and garbled pages, and
 * `pagedText` joins them behind page markers. The issues must come from the bare texts, as a blank
 * page is recognised by its empty string.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  getDocument,
  type PDFPageProxy,
  VerbosityLevel,
  version,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { ReadingCopy } from '#research/document-readers';
import { pagedText } from './paged-text.ts';
import { countGarbledLines } from './pdf-reading/garbled-lines.ts';
import { pageText } from './pdf-reading/page-text.ts';

export const pdfTool = `PDF.js ${version}`;

/** The reading copy that the text layer of a PDF gives. */
export async function pdfReading(bytes: Uint8Array): Promise<ReadingCopy> {
  const loading = getDocument({
    data: bytes,
    cMapUrl: join(library, 'cmaps/'),
    standardFontDataUrl: join(library, 'standard_fonts/'),
    useSystemFonts: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  // Opening the document lies inside the `try` as well, so the loading task is destroyed even when
  // the file can't be read.
  try {
    const document = await loading.promise;
    const pages: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      pages.push(await readPage(await document.getPage(number)));
    }
    // The general notice and the blank pages come first, so the cut at 50 falls on the garbled
    // pages.
    const issues = findIssues(pages).slice(0, 50);
    const derivation = { method: 'pdf-text', tool: pdfTool, pages: pages.length, issues };
    return { text: pagedText(pages), derivation };
  } finally {
    await loading.destroy();
  }
}

const library = dirname(fileURLToPath(import.meta.resolve('pdfjs-dist/package.json')));

async function readPage(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  page.cleanup();
  const text = pageText(items.filter((item) => 'str' in item));
  // The pattern matches control characters except tab and line break; `countGarbledLines` later
  // counts the marks put in their place. Line ends are trimmed before blank lines are merged, or
  // lines of mere spaces would keep them apart.
  return text
    .replace(/[^\P{Cc}\t\n]/gu, '\ufffd') // where a font lacks a character map
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function findIssues(pages: readonly string[]): string[] {
  const blank = pages.flatMap((text, index) => (text ? [] : index + 1));
  const garbled = pages.map(countGarbledLines);
  return [
    '阅读副本只抽取文字层，未保留图像、曲线和版式；未提示异常的页也可能丢失负号、上下标或图例，须用原 PDF 页图核对。',
    ...(blank.length > 0
      ? [`第 ${blank.join('、')} 页没有文字层（可能是扫描页或整页图片），内容没有抽出来。`]
      : []),
    ...garbled.flatMap((count, index) =>
      count > 0
        ? `第 ${index + 1} 页有 ${count} 行疑似乱码（字体缺少字符映射，多在图里），回到原件核对。`
        : [],
    ),
  ];
}
