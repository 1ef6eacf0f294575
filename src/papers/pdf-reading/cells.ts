/** A run of glyphs, as the PDF library gives it. */
export interface TextItem {
  readonly str: string;
  /** Whether its line ends with it. */
  readonly hasEOL: boolean;
  /** Turns, scales and, with the last two numbers, places it on the page. */
  readonly transform: readonly number[];
  readonly width: number;
  readonly height: number;
}

export interface Cell {
  readonly text: string;
  /** The left and the right edge. */
  readonly x0: number;
  readonly x1: number;
  /** The baseline. */
  readonly y: number;
  /** The height of its glyphs. */
  readonly h: number;
}

/** The cells of a line: runs of glyphs with a wide gap between them. */
export function cellsOf(items: readonly TextItem[]): Cell[] {
  const runs = items.filter(({ str }) => str.trim()).map(cellOf);
  const cells: Cell[] = [];
  for (const next of runs.sort((a, b) => a.x0 - b.x0)) {
    const last = cells.at(-1);
    if (last && next.x0 - last.x1 <= 0.8 * Math.max(last.h, next.h)) {
      cells[cells.length - 1] = join(last, next);
    } else {
      cells.push(next);
    }
  }
  return cells;
}

function cellOf({ str, transform, width, height }: TextItem): Cell {
  const [, , , scale = 0, x0 = 0, y = 0] = transform;
  const h = Math.abs(height) || Math.abs(scale) || 10;
  return { text: str.trim(), x0, x1: x0 + width, y, h };
}

function join(cell: Cell, next: Cell): Cell {
  const isSmall = next.h < 0.85 * cell.h;
  const rise = (next.y - cell.y) / cell.h;
  const gap = (next.x0 - cell.x1) / Math.max(cell.h, next.h);
  const mark = isSmall && rise > 0.2 ? '^' : isSmall && rise < -0.1 ? '_' : gap > 0.2 ? ' ' : '';
  return {
    ...(isSmall ? cell : next),
    text: cell.text + mark + next.text,
    x0: cell.x0,
    x1: Math.max(cell.x1, next.x1),
  };
}
