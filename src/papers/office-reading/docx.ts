/*
 * Reads the body of a text document into Markdown blocks and splits them into pages. Styles and
 * notes are loaded first, because paragraphs need them while they are read. One `TextReader` then
 * walks the tree, writing a special character wherever a page ends, and the joined text is split
 * at that character last. Headings, tables and notes therefore have to carry it along without
 * losing or doubling it.
 */
import { joinBlocks, markdownLink, markdownTable, shiftedText } from './markdown.ts';
import { mathText } from './math.ts';
import type { OfficePackage, Relation } from './package.ts';
import { ParagraphStyles } from './paragraph-styles.ts';
import { childrenOf, find, findAll, parseXml, type XmlElement } from './xml.ts';

/** The pages of a text document, as far as it records where they end. */
export function readDocx(office: OfficePackage, part: string): string[] {
  const readRelated = (type: string) => office.readXml(office.findRelated(part, type));
  const styles = new ParagraphStyles(readRelated('styles'), readRelated('numbering'));
  // The key is built from the name of the note, so `w:footnote` with id 4 becomes
  // `w:footnoteReference 4`, just what the body asks for. It also keeps footnote 1 and endnote 1
  // apart. Blocks are joined with spaces, since a note has to fit on one line.
  const readNotes = (type: string): [string, string][] => {
    const notes = office.findRelated(part, type);
    if (!notes) return [];
    const reader = new TextReader({ relations: office.relationsOf(notes), styles });
    return childrenOf(office.readXml(notes)).map((note) => [
      `${note.name}Reference ${note.attributes['w:id']}`,
      reader.readBlocks(note).join(' '),
    ]);
  };
  const notes = new Map([...readNotes('footnotes'), ...readNotes('endnotes')]);
  const xml = office.readText(part);
  const relations = office.relationsOf(part);
  // Once page ends are recorded, a forced break is followed by a recorded one, and counting both
  // would add an empty page.
  const isPaginated = xml.includes('lastRenderedPageBreak');
  const reader = new TextReader({ relations, styles, notes, isPaginated });
  return joinBlocks(reader.readBlocks(parseXml(xml))).split(pageEnd);
}

const pageEnd = '\uffff'; // no document can hold it

/**
 * The reader of the notes themselves gets just the first two fields, with the relations of the
 * notes part, because ids of links hold within one part.
 */
interface TextSource {
  readonly relations: ReadonlyMap<string, Relation>;
  readonly styles: ParagraphStyles;
  readonly notes?: ReadonlyMap<string, string>;
  /** Whether the last program that showed the document has noted where each page ended. */
  readonly isPaginated?: boolean;
}

/**
 * Keeps the note count and the waiting notes between calls, so one reader must go through its part
 * in order and once.
 */
class TextReader {
  readonly #source: TextSource;
  #noteCount = 0;
  /** The notes to the paragraph that is being read. */
  #notes: string[] = [];

  constructor(source: TextSource) {
    this.#source = source;
  }

  /**
   * Looks for paragraphs and tables at any depth, so wrappers such as content controls and
   * insertions need no case of their own.
   */
  readBlocks(parent: XmlElement | undefined): string[] {
    return childrenOf(parent).flatMap((child) => {
      if (child.name === 'w:p') return this.#readParagraph(child);
      if (child.name === 'w:tbl') return this.#readTable(child);
      return unshown.has(child.name) ? [] : this.readBlocks(child);
    });
  }

  #readParagraph(paragraph: XmlElement): string[] {
    const mark = this.#source.styles.markOf(find(paragraph, 'w:pPr'));
    const text = this.#readText(paragraph).trim();
    // Takes the waiting notes and empties the list, so that they follow this paragraph and not the
    // next one as well.
    const notes = this.#notes.splice(0);
    const [start = ''] = /^[\s\uffff]*/.exec(text) ?? [];
    const rest = text.slice(start.length);
    // A heading or list item ends at a line break, so breaks inside it become spaces. Without text
    // there is no mark either.
    const block = rest && mark ? mark + rest.replaceAll('\n', ' ') : rest;
    return [start.replace(/\s/g, '') + block, ...notes].filter(Boolean);
  }

  /** A table that goes over several pages becomes one on each. */
  #readTable(table: XmlElement): string[] {
    const blocks: string[] = [];
    let rows: string[][] = [];
    for (const row of findAll(table, 'w:tr')) {
      const cells = findAll(row, 'w:tc').flatMap((cell) => this.#readCell(cell));
      // Cells of a row lie side by side and may each record the same page end, hence the largest
      // count and not the sum.
      const pageEnds = Math.max(...cells.map((text) => text.split(pageEnd).length - 1));
      if (pageEnds > 0) {
        // The rows so far are closed as a table, and the current row opens the next one, wholly
        // behind the page end. Two ends in one row leave an empty page between. If there were no
        // rows yet, the empty table is filtered out below.
        blocks.push(markdownTable(rows), pageEnd.repeat(pageEnds));
        rows = [];
      }
      rows.push(cells.map((text) => text.replaceAll(pageEnd, ' ')));
    }
    return [...blocks, markdownTable(rows)].filter(Boolean);
  }

  #readCell(cell: XmlElement): string[] {
    // A cell over three columns gives its text and two empty cells, which keeps later cells in
    // their columns. The upper bound stops a huge number in the file from filling memory.
    const width = Number(find(cell, 'w:tcPr', 'w:gridSpan')?.attributes['w:val'] ?? 1);
    return [this.readBlocks(cell).join(' '), ...Array(Math.min(width, 64) - 1).fill('')];
  }

  #readText(element: XmlElement): string {
    const { name, attributes } = element;
    if (unshown.has(name) || isHidden(element)) return '';
    switch (name) {
      case 'w:t':
        return element.children.join('');
      case 'w:tab':
        return ' ';
      case 'w:noBreakHyphen':
        return '-';
      case 'w:sym':
        return '\ufffd'; // a sign that only its font knows
      case 'w:cr':
        return '\n';
      case 'w:br':
        return attributes['w:type'] === 'page' && !this.#source.isPaginated ? pageEnd : '\n';
      case 'w:lastRenderedPageBreak':
        return pageEnd;
      case 'w:txbxContent':
        // The blank lines keep the paragraphs of a text box apart from the text around it.
        return `\n\n${this.readBlocks(element).join('\n\n')}\n\n`;
      case 'm:oMath':
        return `$${mathText(element)}$`;
      case 'w:footnoteReference':
      case 'w:endnoteReference':
        return this.#readNote(`${name} ${attributes['w:id']}`);
    }
    const text = childrenOf(element)
      .map((child) => this.#readText(child))
      .join('');
    if (name === 'w:hyperlink') {
      return markdownLink(text, this.#source.relations.get(attributes['r:id'] ?? '')?.target);
    }
    // Looks at direct properties, which is where a run has them. Other elements come through
    // unchanged.
    const shift = find(element, 'w:rPr', 'w:vertAlign')?.attributes['w:val'];
    return shiftedText(text, shift);
  }

  #readNote(id: string): string {
    // A note that cannot be found still gets its number and an empty text, so no reference is left
    // without a target.
    const number = ++this.#noteCount;
    this.#notes.push(`[^${number}]: ${this.#source.notes?.get(id) ?? ''}`);
    return `[^${number}]`;
  }
}

function isHidden(run: XmlElement): boolean {
  const mark = find(run, 'w:rPr', 'w:vanish');
  // The element hides text by being there, with or without a value, unless the value switches it
  // off.
  return mark !== undefined && !['0', 'false', 'off'].includes(mark.attributes['w:val'] ?? '');
}

/** Properties, deleted text, the commands of fields, and second forms of what is there already. */
const unshown = new Set([
  'w:pPr',
  'w:rPr',
  'w:del',
  'w:moveFrom',
  'w:instrText',
  'w:rt',
  'mc:Fallback',
]);
