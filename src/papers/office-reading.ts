/*
 * Turns the bytes of an Office document into paged Markdown with a record of how it was made and
 * what is missing. The main part is found through the root relations and handed to the reader for
 * its kind, which gives one entry for each page. These pages are cut to the size limit, and the
 * uncut ones are kept so that comparing the two shows where text was lost. Part names alone tell
 * which other content was not taken.
 */
import saxen from 'saxen/package.json' with { type: 'json' };
import { Failure, failure, messageOf } from '#base/failure';
import type { OfficeKind, ReadingCopy } from '#research/document-readers';
import { readDocx } from './office-reading/docx.ts';
import { textLimitBytes } from './office-reading/markdown.ts';
import { OfficePackage } from './office-reading/package.ts';
import { readPptx } from './office-reading/pptx.ts';
import { readXlsx } from './office-reading/xlsx.ts';
import { pagedText } from './paged-text.ts';

/** The reading copy of an Office document; each sheet and each slide is a page. */
export function officeReading(bytes: Uint8Array, kind: OfficeKind): ReadingCopy {
  try {
    const office = new OfficePackage(bytes);
    // The empty name stands for the package itself, whose relations are in `_rels/.rels`.
    const found = readers[kind](office, office.findRelated('', 'officeDocument') ?? '');
    const pages = cutPages(found);
    const derivation = {
      method: `sylvent.office-${kind}`,
      tool: `saxen ${saxen.version}`,
      pages: pages.length,
      issues: [
        `阅读副本只保留文字、标题、列表、表格和链接，版式与样式须看原件。${paging[kind]}`,
        ...findLeftOut(office.listParts()),
        ...findLeftOutPages(found, pages),
      ],
    };
    return { text: pagedText(pages), derivation };
  } catch (error) {
    // A failure with its own code, such as the one for too much unpacked data, must pass as it is;
    // other errors are taken as a sign of a damaged document.
    if (error instanceof Failure) throw error;
    const message = `文档已损坏，或不是 Office 文档：${messageOf(error)}`;
    throw failure('E_DOCUMENT', message, { cause: error });
  }
}

/** Each gives the text of the pages, and null for a hidden one. */
const readers = { docx: readDocx, xlsx: readXlsx, pptx: readPptx };

const paging = {
  docx: '页码取自文档记录的分页，可能与打印稿不同。',
  xlsx: '每个工作表是一页。',
  pptx: '每张幻灯片是一页。',
};

/** The last page that fits ends with a whole line; those behind it are empty. */
function cutPages(pages: readonly (string | null)[]): string[] {
  // Counted in bytes and shared by the pages in order: after a page of 5,000,000 bytes, one of
  // 4,000,000 is cut at 3,000,000 and the later ones get nothing.
  let room = textLimitBytes;
  return pages.map((page) => {
    const bytes = Buffer.from(page ?? '');
    // The cut may split a character, but going back to the last line break drops the broken end
    // with the rest of its line. A page cut before its first line break becomes empty.
    const cut = bytes.length > room ? bytes.toString('utf8', 0, room) : null;
    room = Math.max(0, room - bytes.length);
    return cut?.slice(0, cut.lastIndexOf('\n') + 1) ?? page ?? '';
  });
}

function findLeftOutPages(found: readonly (string | null)[], pages: readonly string[]): string[] {
  const hidden = found.flatMap((page, index) => (page === null ? index + 1 : []));
  // Finds the first page that lost text. Hidden and empty pages are passed over, since they had
  // none to lose.
  const cut = found.findIndex((page, index) => page && page !== pages[index]);
  return [
    ...(hidden.length > 0 ? [`第 ${hidden.join('、')} 页在原件中隐藏，内容没有收入。`] : []),
    ...(cut >= 0 ? [`内容超过 8 MB，从第 ${cut + 1} 页起没有收全。`] : []),
  ];
}

function findLeftOut(parts: readonly string[]): string[] {
  const found = leftOut.filter(([, pattern]) => parts.some((part) => pattern.test(part)));
  return found.length > 0 ? [`没有收入：${found.map(([name]) => name).join('、')}。`] : [];
}

const leftOut: readonly [name: string, parts: RegExp][] = [
  ['图像与影音', /\/media\//],
  ['图表', /\/charts?(?:ex)?\//i],
  ['图示', /\/diagrams\//],
  ['嵌入的文件', /\/embeddings\//],
  ['批注', /\/(?:threaded)?comments/i],
  ['页眉与页脚', /\/(?:header|footer)\d*\.xml$/],
];
