import { type Cell, cellsOf, type TextItem } from './cells.ts';
import { tableRowsOf } from './table-rows.ts';

/** The text of a page; lines whose text stands in columns become the rows of a table. */
export function pageText(items: readonly TextItem[]): string {
  const lines = readLines(items);
  let text = '';
  for (let index = 0; index < lines.length; ) {
    const end = findTableEnd(lines, index);
    if (end > index) {
      text += tableText(lines.slice(index, end));
      index = end;
    } else {
      text += lines[index++]?.text;
    }
  }
  return text;
}

interface Line {
  readonly text: string;
  /** None where the line is blank or turned. */
  readonly cells: readonly Cell[];
}

function readLines(items: readonly TextItem[]): Line[] {
  const lines: TextItem[][] = [[]];
  for (const item of items) {
    lines.at(-1)?.push(item);
    if (item.hasEOL) lines.push([]);
  }
  return lines.map((line) => ({
    text: line.map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str)).join(''),
    cells: line.every(isUpright) ? cellsOf(line) : [],
  }));
}

function isUpright({ str, transform }: TextItem): boolean {
  return str === '' || (transform[1] === 0 && transform[2] === 0);
}

const tableRows = 3;
const tableCells = 3;

/** Where the table ends that begins with this line; the line itself when none does. */
function findTableEnd(lines: readonly Line[], start: number): number {
  let end = start;
  let rows = 0;
  for (let index = start; index < lines.length; index++) {
    const { cells } = lines[index] as Line;
    if (cells.length >= tableCells) {
      end = index + 1;
      rows++;
    } else if (rows === 0 || !isWithinTable(cells)) {
      break;
    }
  }
  return rows >= tableRows ? end : start;
}

/** Labels of groups and rows with few values are narrow; a line of body text is wide. */
function isWithinTable(cells: readonly Cell[]): boolean {
  const limit = cells.length === 1 ? 100 : 200;
  return cells.every(({ x0, x1 }) => x1 - x0 < limit);
}

function tableText(lines: readonly Line[]): string {
  const rows = tableRowsOf(lines.map(({ cells }) => cells).filter(({ length }) => length > 0));
  const turned = lines.filter(({ cells }) => cells.length === 0).map(({ text }) => text);
  return `${rows.join('\n')}\n${turned.join('')}`;
}
