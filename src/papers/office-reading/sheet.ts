/*
 * Reads the rows of a sheet as a stream and turns them into Markdown tables. `readSheet` collects
 * the texts of each row by row number, lets hyperlinks rewrite cells collected before, and leaves
 * it to `splitTables` to cut the rows into blocks. Cells refer to shared strings and number
 * formats by index, so `readStrings` has to run first and its order must stay as it is. Row arrays
 * may have holes where cells are blank.
 */
import { markdownLink, markdownTable, shiftedText, textLimitBytes } from './markdown.ts';
import type { NumberFormat } from './number-format.ts';
import type { Relation } from './package.ts';
import { childrenOf, find, readElements, type XmlElement } from './xml.ts';

interface SheetSource {
  readonly strings: readonly string[];
  readonly formats: readonly NumberFormat[];
  readonly links: ReadonlyMap<string, Relation>;
}

/** The tables of a sheet: where a row is blank, one ends. */
export function readSheet(xml: string, { links, ...source }: SheetSource): string[] {
  const rows = new Map<number, string[]>();
  let last = 0;
  let size = 0;
  readElements(xml, {
    isWanted: (name) => name === 's:row' || name === 's:hyperlink',
    read(element) {
      const { attributes } = element;
      if (element.name === 's:hyperlink') {
        // The reference may be a range: of `B2:C3` the pattern takes `B2`, so the link goes to the
        // first cell. The row must have been read already, which holds because hyperlinks follow
        // the sheet data.
        const [column, row] = parsePlace(attributes.ref);
        const cells = rows.get(row);
        const address = links.get(attributes['r:id'] ?? '')?.target;
        if (cells?.[column]) cells[column] = markdownLink(cells[column], address);
      } else if (size < textLimitBytes) {
        // The number advances even for a row that turns out blank; a later row without `r` counts
        // on from it, and the gap ends a table.
        last = Number(attributes.r ?? last + 1);
        const cells = readCells(element, source);
        if (cells.length === 0) return;
        rows.set(last, cells);
        // Estimates the size as Markdown, with three characters of frame for a column: texts `ab`
        // in C and `cde` in E span 3 columns and add 5 + 9 = 14. The row that crosses the limit is
        // kept whole; later ones are skipped.
        const width = cells.length - cells.findIndex(Boolean);
        size += cells.reduce((sum, text) => sum + text.length, 3 * width);
      }
    },
  });
  return splitTables(rows);
}

/** The cells by their columns, as far as they hold anything. */
function readCells(row: XmlElement, source: Omit<SheetSource, 'links'>): string[] {
  const cells: string[] = [];
  for (const [index, cell] of childrenOf(row, 's:c').entries()) {
    const [column] = cell.attributes.r ? parsePlace(cell.attributes.r) : [index];
    // Line breaks inside a cell become spaces, since a row of a Markdown table must stay on one
    // line.
    const text = readCell(cell, source).replace(/\s+/g, ' ').trim();
    if (text) cells[column] = text;
  }
  return cells;
}

/** Column, from 0, and row of a place such as `AB12`. */
function parsePlace(place = ''): [column: number, row: number] {
  const [, letters = 'A', row] = /^([A-Z]{1,3})(\d+)/.exec(place) ?? [];
  // Letters are digits from 1 to 26: `AB` gives 1 * 26 + 2 = 28, which is column 27 counted from
  // 0.
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
  return [column - 1, Number(row)];
}

function readCell(cell: XmlElement, { strings, formats }: Omit<SheetSource, 'links'>): string {
  const { t: type = 'n', s: style = 0 } = cell.attributes;
  const value = find(cell, 's:v')?.children.join('') ?? '';
  // Must come before the test for a value: an inline string holds its text in `s:is` and has no
  // `s:v`.
  if (type === 'inlineStr') return readString(cell);
  if (!value) {
    const formula = find(cell, 's:f')?.children.join('');
    return formula ? `=${formula}` : ''; // nobody has computed it yet
  }
  if (type === 's') return strings[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  return type === 'n' ? (formats[Number(style)] ?? String)(Number(value)) : value;
}

/** The texts that cells name by their number. */
export function readStrings(xml: string): string[] {
  const strings: string[] = [];
  if (!xml) return strings;
  const isWanted = (name: string) => name === 's:si';
  // An empty string is pushed too, or the indexes of those after it would shift.
  readElements(xml, { isWanted, read: (element) => strings.push(readString(element)) });
  return strings;
}

function readString(element: XmlElement): string {
  if (element.name === 's:t') return element.children.join('').replaceAll('_x000D_', '');
  if (element.name === 's:rPh') return ''; // how the text is pronounced
  const text = childrenOf(element).map(readString).join('');
  return shiftedText(text, find(element, 's:rPr', 's:vertAlign')?.attributes.val);
}

function splitTables(rows: ReadonlyMap<number, readonly string[]>): string[] {
  const tables: (readonly string[])[][] = [];
  let last = -1;
  // Relies on rows having been inserted in ascending order: 1, 2 and 4 give two tables, the second
  // beginning at row 4.
  for (const [number, cells] of rows) {
    if (number !== last + 1) tables.push([]);
    tables.at(-1)?.push(cells);
    last = number;
  }
  return tables.map((table) => {
    // The margin is the leftmost filled column of the whole table, so cutting it keeps the columns
    // aligned across rows.
    const margin = table.reduce(
      (least, cells) => Math.min(least, cells.findIndex(Boolean)),
      Infinity,
    );
    const inner = table.map((cells) => cells.slice(margin));
    const isText = inner.length === 1 && inner[0]?.length === 1;
    return isText ? inner.join('') : markdownTable(inner);
  });
}
