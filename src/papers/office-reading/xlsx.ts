/*
 * Turns a workbook into one Markdown block for each visible sheet, headed by the sheet's name.
 * Number formats and shared strings belong to the workbook, so they are prepared once and handed
 * to `readSheet` for each sheet, along with that sheet's own links. A cell names its format by
 * position, which is why the formats keep the order of the `s:cellXfs` entries.
 */
import { joinBlocks } from './markdown.ts';
import { createNumberFormat } from './number-format.ts';
import type { OfficePackage } from './package.ts';
import { readSheet, readStrings } from './sheet.ts';
import { childrenOf, find, type XmlElement } from './xml.ts';

/** The sheets of a workbook as tables; null for a hidden one. */
export function readXlsx(office: OfficePackage, part: string): (string | null)[] {
  const relations = office.relationsOf(part);
  const workbook = office.readXml(part);
  // Chooses the day from which date numbers count; XML allows both spellings of a true value.
  const isDate1904 = ['1', 'true'].includes(
    find(workbook, 's:workbookPr')?.attributes.date1904 ?? '',
  );
  const formats = readFormatCodes(office.readXml(office.findRelated(part, 'styles'))).map((code) =>
    createNumberFormat(code, { isDate1904 }),
  );
  const strings = readStrings(office.readText(office.findRelated(part, 'sharedStrings')));
  return childrenOf(find(workbook, 's:sheets'), 's:sheet').map(({ attributes }) => {
    // Covers `hidden` and `veryHidden`; the null keeps the places of the sheets after it.
    if (attributes.state && attributes.state !== 'visible') return null;
    const sheet = relations.get(attributes['r:id'] ?? '')?.target ?? '';
    const links = office.relationsOf(sheet);
    const tables = readSheet(office.readText(sheet), { strings, formats, links });
    return joinBlocks([`## ${attributes.name}`, ...tables]);
  });
}

/** The format code of each style that a cell may name by its number. */
function readFormatCodes(styles: XmlElement | undefined): string[] {
  const codes = new Map<string | undefined, string>();
  for (const [code, ids] of Object.entries(knownFormats)) {
    for (const id of ids) codes.set(String(id), code);
  }
  // Runs after the known formats so that a workbook's own definition of an id replaces the
  // built-in one.
  for (const { attributes } of childrenOf(find(styles, 's:numFmts'))) {
    codes.set(attributes.numFmtId, attributes.formatCode ?? '');
  }
  // Entry n belongs to cells with `s="n"`, so none may be dropped: an id without a code falls back
  // to `General`.
  return childrenOf(find(styles, 's:cellXfs')).map(
    ({ attributes }) => codes.get(attributes.numFmtId) ?? 'General',
  );
}

/** Formats that workbooks name without defining them; from 27 on as in Chinese programs. */
const knownFormats = {
  '0%': [9, 10],
  'yyyy/m/d': [14],
  'd-mmm-yy': [15],
  'd-mmm': [16],
  'mmm-yy': [17],
  'h:mm AM/PM': [18],
  'h:mm:ss AM/PM': [19],
  'h:mm': [20],
  'h:mm:ss': [21],
  'yyyy/m/d h:mm': [22],
  yyyy年m月: [27, 36, 50, 52, 57],
  m月d日: [28, 29, 51, 53, 54, 58],
  'm/d/yy': [30],
  yyyy年m月d日: [31],
  h时mm分: [32],
  h时mm分ss秒: [33],
  '上午/下午h时mm分': [34, 55],
  '上午/下午h时mm分ss秒': [35, 56],
  'mm:ss': [45, 47],
  '[h]:mm:ss': [46],
};
