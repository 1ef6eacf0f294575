import { isWebLink } from '#rules/safe-link';

/** Quotes are searched in texts of up to 8 MiB; what is longer is cut, with room for page marks. */
export const textLimitBytes = 8_000_000;

/** Paragraphs stand apart, the items of a list together. */
export function joinBlocks(blocks: readonly string[]): string {
  return blocks.reduce((text, block, index) => {
    const isSameList = isListItem(block) && isListItem(blocks[index - 1] ?? '');
    return `${text}${isSameList ? '\n' : '\n\n'}${block}`;
  }, '');
}

function isListItem(block: string): boolean {
  return /^ *(?:-|\d+\.) /.test(block);
}

/** What stands before an item of a list. */
export function listMark({ level, number }: { level: number; number?: number }): string {
  return `${'    '.repeat(level)}${number === undefined ? '-' : `${number}.`} `;
}

export function markdownTable(rows: readonly (readonly string[])[]): string {
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), 0);
  if (width === 0) return '';
  // The rest would be cut in any case, and one wide row among many could fill all memory.
  const lines = rows.slice(0, textLimitBytes / width).map((row) => {
    const cells = Array.from({ length: width }, (_, column) => escapeCell(row[column] ?? ''));
    return `| ${cells.join(' | ')} |`;
  });
  return lines.toSpliced(1, 0, `|${' --- |'.repeat(width)}`).join('\n');
}

function escapeCell(text: string): string {
  return text.trim().replace(/\s+/g, ' ').replaceAll('|', '\\|');
}

export function markdownLink(text: string, address = ''): string {
  if (!text.trim() || !isWebLink(address)) return text;
  const escaped = address.replace(/[ ()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return `[${text}](${escaped})`;
}

/** Raised and lowered text keeps its place: 10 to the power of 5 must not read as 105. */
export function shiftedText(text: string, shift: string | undefined): string {
  const sign = { superscript: '^', subscript: '_' }[shift ?? ''];
  return sign && text.trim() ? `$${sign}{${text.trim()}}$` : text;
}
