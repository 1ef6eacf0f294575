/*
 * Works out the Markdown prefix of a paragraph from its own properties and from the named style
 * they point to. The constructor indexes styles and list levels by their ids; `markOf` then lays
 * the paragraph's form over that of its style, and a heading wins over a list. Numbered items
 * advance counters kept in the instance, so `markOf` must run once for a paragraph, in document
 * order, with a fresh instance for another document.
 */
import { listMark } from './markdown.ts';
import { childrenOf, find, type XmlElement } from './xml.ts';

/** What makes a paragraph a heading or an item of a list. */
interface Form {
  readonly heading?: number | undefined;
  readonly list?: string | undefined;
  readonly level?: number | undefined;
}

/** Tells how the paragraphs of a text document begin in Markdown. */
export class ParagraphStyles {
  readonly #styles: Map<string | undefined, XmlElement>;
  readonly #forms = new Map<string, Form>();
  readonly #lists: Map<string | undefined, readonly XmlElement[]>;
  /** How many items each list has so far, on each of its levels. */
  readonly #counts = new Map<string, number[]>();

  constructor(styles: XmlElement | undefined, numbering: XmlElement | undefined) {
    this.#styles = byAttribute(childrenOf(styles, 'w:style'), 'w:styleId');
    const kinds = byAttribute(childrenOf(numbering, 'w:abstractNum'), 'w:abstractNumId');
    const lists = byAttribute(childrenOf(numbering, 'w:num'), 'w:numId');
    // A `w:num` points at the `w:abstractNum` that holds the levels. Two lists may share one and
    // still count apart, since the counters go by `w:numId`.
    this.#lists = new Map(
      lists.entries().map(([id, list]) => {
        return [id, childrenOf(kinds.get(valueAt(list, 'w:abstractNumId')), 'w:lvl')];
      }),
    );
  }

  /** `## ` for a heading, `- ` or `3. ` for an item of a list. */
  markOf(properties: XmlElement | undefined): string {
    const style = this.#formOf(valueAt(properties, 'w:pStyle'));
    const { heading = 0, list = '', level = 0 } = inherit(readForm(properties), style);
    // Outline level 9 arrives as 10 and so makes no heading, while 7 to 9 are cut to six hashes.
    if (heading > 0 && heading < 10) return `${'#'.repeat(Math.min(heading, 6))} `;
    const kind = this.#lists.get(list)?.[level];
    if (!kind) return '';
    if (valueAt(kind, 'w:numFmt') === 'bullet') return listMark({ level });
    const start = Number(valueAt(kind, 'w:start') ?? 1);
    return listMark({ level, number: this.#count(list, { level, start }) });
  }

  #formOf(id: string | undefined): Form {
    const style = this.#styles.get(id);
    if (!id || !style) return {};
    const known = this.#forms.get(id);
    if (known) return known;
    // In a circle of `w:basedOn` the inner call finds this empty form and stops; the finished form
    // replaces it below.
    this.#forms.set(id, {}); // a style may rest on itself
    const name = valueAt(style, 'w:name')?.toLowerCase();
    const heading = name === 'title' ? 1 : Number(/^heading (\d)$/.exec(name ?? '')?.[1]);
    // Without a match the number is NaN, which `??` would keep, hiding the heading of the base
    // style; hence `|| undefined`.
    const own = inherit(readForm(find(style, 'w:pPr')), { heading: heading || undefined });
    const form = inherit(own, this.#formOf(valueAt(style, 'w:basedOn')));
    this.#forms.set(id, form);
    return form;
  }

  #count(list: string, { level, start }: { level: number; start: number }): number {
    const counts = this.#counts.get(list) ?? [];
    const number = (counts[level] ?? start - 1) + 1;
    // Counts of deeper levels are dropped: from [2, 3], an item on level 0 leaves [3], and the
    // next one on level 1 begins at its `start` again.
    this.#counts.set(list, [...counts.slice(0, level), number]);
    return number;
  }
}

function readForm(properties: XmlElement | undefined): Form {
  // Both values are still strings, so "0" counts as present: outline level 0 becomes heading 1.
  const outline = valueAt(properties, 'w:outlineLvl');
  const level = valueAt(properties, 'w:numPr', 'w:ilvl');
  return {
    heading: outline ? Number(outline) + 1 : undefined,
    list: valueAt(properties, 'w:numPr', 'w:numId'),
    level: level ? Number(level) : undefined,
  };
}

function inherit(form: Form, base: Form): Form {
  return {
    heading: form.heading ?? base.heading,
    list: form.list ?? base.list,
    level: form.level ?? base.level,
  };
}

function valueAt(element: XmlElement | undefined, ...path: string[]): string | undefined {
  return find(element, ...path)?.attributes['w:val'];
}

function byAttribute(elements: readonly XmlElement[], name: string) {
  return new Map(elements.map((element) => [element.attributes[name], element]));
}
