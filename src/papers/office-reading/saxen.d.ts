declare module 'saxen' {
  export class Parser {
    /** Names elements and attributes with these prefixes, whatever the document calls them. */
    ns(prefixes: { readonly [namespace: string]: string }): this;
    on(event: 'openTag', handler: (name: string, attributes: () => Attributes) => void): this;
    on(event: 'text' | 'cdata', handler: (text: string) => void): this;
    on(event: 'closeTag', handler: (name: string) => void): this;
    /** Throws at the first mistake. */
    parse(xml: string): void;
  }
  type Attributes = { readonly [name: string]: string };
}
