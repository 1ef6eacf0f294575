import type { Cell } from './cells.ts';

/** Each row as a line of a Markdown table; an empty column keeps its place. */
export function tableRowsOf(rows: readonly (readonly Cell[])[]): string[] {
  const columns = findColumns(rows);
  return rows.map((cells) => {
    const texts = columns.map((): string[] => []);
    for (const cell of cells) texts[findColumn(columns, cell)]?.push(cell.text);
    return `| ${texts.map((column) => column.join(' ')).join(' | ')} |`;
  });
}

type Column = Pick<Cell, 'x0' | 'x1'>;

/** Only full rows tell the columns: a heading above two of them would make them one. */
function findColumns(rows: readonly (readonly Cell[])[]): Column[] {
  const most = Math.max(...rows.map(({ length }) => length));
  const cells = rows.filter(({ length }) => length === most).flat();
  const columns: Column[] = [];
  for (const { x0, x1 } of cells.sort((a, b) => a.x0 - b.x0)) {
    const last = columns.at(-1);
    if (last && x0 <= last.x1 + 1) {
      columns[columns.length - 1] = { x0: last.x0, x1: Math.max(last.x1, x1) };
    } else {
      columns.push({ x0, x1 });
    }
  }
  return columns;
}

/** The column that the cell overlaps most, or else the nearest. */
function findColumn(columns: readonly Column[], { x0, x1 }: Cell): number {
  const scores = columns.map((column) => {
    const overlap = Math.min(x1, column.x1) - Math.max(x0, column.x0);
    return overlap > 0 ? overlap : -Math.abs(x0 + x1 - column.x0 - column.x1);
  });
  return scores.indexOf(Math.max(...scores));
}
