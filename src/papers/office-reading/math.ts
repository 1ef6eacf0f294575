import { childrenOf, type XmlElement } from './xml.ts';

/** A formula of an Office document, written as in TeX. */
export function mathText(element: XmlElement): string {
  const part = (name: string) => childrenOf(element, name).map(mathText).join('');
  const property = (name: string) => findProperty(element, name);
  switch (element.name) {
    case 'm:t':
      return element.children.join('');
    case 'm:f':
      return `\\frac{${part('m:num')}}{${part('m:den')}}`;
    case 'm:rad':
      return `\\sqrt${part('m:deg') && `[${part('m:deg')}]`}{${part('m:e')}}`;
    case 'm:sSup':
    case 'm:sSub':
    case 'm:sSubSup':
      return `{${part('m:e')}}${scripts(part)}`;
    case 'm:nary':
      return `${property('m:chr') ?? '∫'}${scripts(part)}{${part('m:e')}}`;
    case 'm:d': {
      const inner = childrenOf(element, 'm:e')
        .map(mathText)
        .join(property('m:sepChr') ?? '|');
      return `${property('m:begChr') ?? '('}${inner}${property('m:endChr') ?? ')'}`;
    }
    default:
      return childrenOf(element).map(mathText).join('');
  }
}

function scripts(part: (name: string) => string): string {
  const sub = part('m:sub');
  const sup = part('m:sup');
  return `${sub && `_{${sub}}`}${sup && `^{${sup}}`}`;
}

/** The properties of a formula stand in its first element, named after it: `m:naryPr`. */
function findProperty(element: XmlElement, name: string): string | undefined {
  const properties = childrenOf(element, `${element.name}Pr`)[0];
  return childrenOf(properties, name)[0]?.attributes['m:val'];
}
