/*
 * Turns the slides of a presentation into Markdown, in the order of its slide list. For each slide
 * that is shown, `readShapes` walks the element tree down to shapes and tables, and `readText`
 * gathers the text of their paragraphs, with links, formulas and shifted text marked. The
 * relations of the slide travel along the whole way, because a link in the text holds just an id
 * that they resolve. Speaker's notes take the same path and follow the slide's own blocks.
 */
import { joinBlocks, listMark, markdownLink, markdownTable, shiftedText } from './markdown.ts';
import { mathText } from './math.ts';
import type { OfficePackage, Relation } from './package.ts';
import { childrenOf, find, findAll, type XmlElement } from './xml.ts';

type Relations = ReadonlyMap<string, Relation>;

/** The slides of a presentation with their speaker's notes; null for a hidden one. */
export function readPptx(office: OfficePackage, part: string): (string | null)[] {
  const slides = office.relationsOf(part);
  const list = childrenOf(find(office.readXml(part), 'p:sldIdLst'), 'p:sldId');
  return list.map(({ attributes }) => {
    const name = slides.get(attributes['r:id'] ?? '')?.target ?? '';
    const slide = office.readXml(name);
    // A hidden slide still takes its place in the result, so positions keep matching the slide
    // numbers.
    if (slide?.attributes.show === '0') return null;
    const relations = office.relationsOf(name);
    const notes = office.readXml(office.findRelated(name, 'notesSlide'));
    return joinBlocks([
      ...readShapes(slide, relations),
      ...readShapes(notes, relations).map((note) => `备注：${note}`),
    ]);
  });
}

function readShapes(parent: XmlElement | undefined, relations: Relations): string[] {
  return childrenOf(parent).flatMap((child) => {
    if (child.name === 'p:sp') return readShape(child, relations);
    if (child.name === 'a:tbl') return readTable(child, relations);
    // Whatever is neither a shape nor a table, such as a group or a frame, is searched further.
    // The fallback is left out because it repeats, in a simpler form, what its `mc:Choice` sibling
    // holds.
    return child.name === 'mc:Fallback' ? [] : readShapes(child, relations);
  });
}

function readShape(shape: XmlElement, relations: Relations): string[] {
  const place = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph');
  // A placeholder without a type is the main content, whose paragraphs are list items by default;
  // a shape that is no placeholder is plain text.
  const { type = place ? 'content' : 'text' } = place?.attributes ?? {};
  if (['sldNum', 'dt', 'ftr', 'hdr'].includes(type)) return [];
  const paragraphs = findAll(find(shape, 'p:txBody'), 'a:p').flatMap((paragraph) => {
    const text = readText(paragraph, relations).trim();
    return text ? markOf(paragraph, { isList: type === 'content' }) + text : [];
  });
  // A title broken into several paragraphs has to become one line, as a Markdown heading ends with
  // its line. An empty title gives no block.
  const isTitle = ['title', 'ctrTitle'].includes(type) && paragraphs.length > 0;
  return isTitle ? [`## ${paragraphs.join(' ')}`] : paragraphs;
}

/** The main text of a slide is a list unless a paragraph says otherwise. */
function markOf(paragraph: XmlElement, { isList }: { isList: boolean }): string {
  const properties = find(paragraph, 'a:pPr');
  const level = Number(properties?.attributes.lvl ?? 0);
  // The number is 1 for each item, as Markdown counts on from the first item of a list by itself.
  if (find(properties, 'a:buAutoNum')) return listMark({ level, number: 1 });
  const isItem = find(properties, 'a:buChar') || (isList && !find(properties, 'a:buNone'));
  return isItem ? listMark({ level }) : '';
}

function readTable(table: XmlElement, relations: Relations): string {
  return markdownTable(
    childrenOf(table, 'a:tr').map((row) =>
      childrenOf(row, 'a:tc').map((cell) =>
        findAll(cell, 'a:p')
          .map((paragraph) => readText(paragraph, relations))
          .join(' '),
      ),
    ),
  );
}

function readText(element: XmlElement, relations: Relations): string {
  switch (element.name) {
    case 'a:t':
      return element.children.join('');
    case 'a:br':
      return '\n';
    case 'm:oMath':
      return `$${mathText(element)}$`;
    case 'mc:Fallback':
      return '';
  }
  const text = childrenOf(element)
    .map((child) => readText(child, relations))
    .join('');
  const properties = find(element, 'a:rPr');
  const link = find(properties, 'a:hlinkClick')?.attributes['r:id'];
  if (link) return markdownLink(text, relations.get(link)?.target);
  // The sign alone decides: 30000 gives superscript, -25000 subscript. A linked run has returned
  // above, so its shift is not marked.
  const baseline = Number(properties?.attributes.baseline ?? 0);
  return baseline ? shiftedText(text, baseline > 0 ? 'superscript' : 'subscript') : text;
}
