import { Parser } from 'saxen';

export interface XmlElement {
  /** With the prefix that `namespaces` gives it, whatever the document calls it. */
  readonly name: string;
  readonly attributes: { readonly [name: string]: string };
  readonly children: readonly (XmlElement | string)[];
}

/** The root of a document, with all that it holds. */
export function parseXml(xml: string): XmlElement | undefined {
  let root: XmlElement | undefined;
  readElements(xml, { isWanted: () => true, read: (element) => (root = element) });
  return root;
}

/**
 * Hands over the wanted elements one by one, each with all that it holds: a whole sheet would not
 * fit into memory. What a document declares for itself, such as entities, stays unread.
 */
export function readElements(
  xml: string,
  { isWanted, read }: { isWanted: (name: string) => boolean; read: (element: XmlElement) => void },
): void {
  const open: Branch[] = [];
  new Parser()
    .ns(namespaces)
    .on('openTag', (name, attributes) => {
      if (open.length === 0 && !isWanted(name)) return;
      const element = { name, attributes: decodeAll(attributes()), children: [] };
      open.at(-1)?.children.push(element);
      open.push(element);
    })
    .on('text', (text) => open.at(-1)?.children.push(decode(text)))
    .on('cdata', (text) => open.at(-1)?.children.push(text))
    .on('closeTag', () => {
      const element = open.pop();
      if (element && open.length === 0) read(element);
    })
    .parse(xml);
}

interface Branch extends XmlElement {
  readonly children: (XmlElement | string)[];
}

/** Both forms of the standard, `transitional` and `strict`. */
const namespaces = {
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main': 'w',
  'http://purl.oclc.org/ooxml/wordprocessingml/main': 'w',
  'http://schemas.openxmlformats.org/spreadsheetml/2006/main': 's',
  'http://purl.oclc.org/ooxml/spreadsheetml/main': 's',
  'http://schemas.openxmlformats.org/presentationml/2006/main': 'p',
  'http://purl.oclc.org/ooxml/presentationml/main': 'p',
  'http://schemas.openxmlformats.org/drawingml/2006/main': 'a',
  'http://purl.oclc.org/ooxml/drawingml/main': 'a',
  'http://schemas.openxmlformats.org/officeDocument/2006/relationships': 'r',
  'http://purl.oclc.org/ooxml/officeDocument/relationships': 'r',
  'http://schemas.openxmlformats.org/officeDocument/2006/math': 'm',
  'http://purl.oclc.org/ooxml/officeDocument/math': 'm',
  'http://schemas.openxmlformats.org/markup-compatibility/2006': 'mc',
  'http://schemas.openxmlformats.org/package/2006/relationships': 'rel',
};

function decodeAll(attributes: { readonly [name: string]: string }) {
  const entries = Object.entries(attributes);
  return entries.some(([, value]) => value.includes('&'))
    ? Object.fromEntries(entries.map(([name, value]) => [name, decode(value)]))
    : attributes;
}

function decode(text: string): string {
  return text.includes('&')
    ? text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos));/gi, decodeEntity)
    : text;
}

function decodeEntity(entity: string, hex?: string, decimal?: string, name?: string): string {
  if (name) return { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }[name] ?? entity;
  const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
  return code <= 0x10ffff ? String.fromCodePoint(code) : '\ufffd';
}

export function childrenOf(element: XmlElement | undefined, name?: string): XmlElement[] {
  const elements = element?.children.filter((child) => typeof child !== 'string') ?? [];
  return name ? elements.filter((child) => child.name === name) : elements;
}

/** The first element at the end of a path of names. */
export function find(element: XmlElement | undefined, ...path: string[]): XmlElement | undefined {
  return path.reduce((parent, name) => childrenOf(parent, name)[0], element);
}

/** The nearest elements of this name below an element, however deep they lie. */
export function findAll(element: XmlElement | undefined, name: string): XmlElement[] {
  return childrenOf(element).flatMap((child) =>
    child.name === name ? child : findAll(child, name),
  );
}
