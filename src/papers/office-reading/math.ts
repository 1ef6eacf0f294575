/*
 * Writes the tree of a formula as one line of TeX by calling itself on the children. Text comes
 * from `m:t` alone, and each structure puts its signs around what its named children give.
 * Characters such as an operator or a bracket are looked up in the properties of the element, with
 * a default where the file names none.
 */
import { childrenOf, type XmlElement } from './xml.ts';

/** A formula of an Office document, written as in TeX. */
export function mathText(element: XmlElement): string {
  const list = (name: string) => childrenOf(element, name).map(mathText);
  const part = (name: string) => list(name).join('');
  const property = (name: string) => findProperty(element, name);
  switch (element.name) {
    case 'm:t':
      return element.children.join('');
    case 'm:f':
      return `\\frac{${part('m:num')}}{${part('m:den')}}`;
    case 'm:rad':
      // Without a degree the square brackets are left out too: `\sqrt{x}`, but `\sqrt[3]{x}`.
      return `\\sqrt${part('m:deg') && `[${part('m:deg')}]`}{${part('m:e')}}`;
    case 'm:sSup':
    case 'm:sSub':
    case 'm:sSubSup':
      return `{${part('m:e')}}${scripts(part)}`;
    case 'm:sPre':
      // The empty group gives the scripts something to hang on, so that they stand before the base
      // and do not join what came earlier.
      return `{}${scripts(part)}${part('m:e')}`;
    case 'm:limLow':
      return `${part('m:e')}_{${part('m:lim')}}`;
    case 'm:limUpp':
      return `${part('m:e')}^{${part('m:lim')}}`;
    case 'm:func':
      return `${part('m:fName')} ${part('m:e')}`;
    case 'm:acc':
      // A combining character must follow the letter it sits on.
      return part('m:e') + (property('m:chr') ?? '\u0302');
    case 'm:bar':
      return part('m:e') + (property('m:pos') === 'top' ? '\u0305' : '\u0332');
    case 'm:m':
      return list('m:mr').join(' \\\\ ');
    case 'm:eqArr':
      return list('m:e').join(' \\\\ ');
    case 'm:mr':
      return list('m:e').join(' & ');
    case 'm:nary':
      return `${property('m:chr') ?? '∫'}${scripts(part)}{${part('m:e')}}`;
    case 'm:d': {
      const inner = list('m:e').join(property('m:sepChr') ?? '|');
      // Each sign has its own default, so a formula that names just `[` as its opening gives
      // `[a|b)`.
      return `${property('m:begChr') ?? '('}${inner}${property('m:endChr') ?? ')'}`;
    }
    default:
      // Runs and unknown wrappers pass on what their children give. Properties add nothing, since
      // they hold no `m:t`.
      return childrenOf(element).map(mathText).join('');
  }
}

/**
 * An empty script is dropped along with its sign, so a sum without an upper bound has no `^{}`.
 */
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
