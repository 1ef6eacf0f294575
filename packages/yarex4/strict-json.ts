import { failure } from '#base/failure';

/**
 * Reads JSON and refuses what `JSON.parse` lets pass: a key given twice (it keeps the last),
 * half a surrogate pair, a number beyond a double, and nesting that exhausts the stack.
 */
export function parseJson(bytes: Uint8Array, { without = [] }: ParseOptions = {}): unknown {
  const text = decode(bytes);
  if (text.startsWith('\ufeff')) throw failure('E_JSON', 'JSON 不得包含 BOM。');
  const left = new Scanner(text).scanDocument(without);
  return JSON.parse(left ? `${text.slice(0, left.start)}null${text.slice(left.end)}` : text);
}

export interface ParseOptions {
  /** The keys that lead to a value that is checked, but left out: `null` stands in its place. */
  readonly without?: readonly string[];
}

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

function decode(bytes: Uint8Array): string {
  try {
    return utf8.decode(bytes);
  } catch (cause) {
    throw failure('E_JSON', 'JSON 不是有效 UTF-8。', { cause });
  }
}

const literal = /true|false|null|-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?/y;

const none: readonly string[] = [];

interface Span {
  readonly start: number;
  readonly end: number;
}

class Scanner {
  readonly #text: string;
  #at = 0;
  #found: Span | undefined;

  constructor(text: string) {
    this.#text = text;
  }

  /** Returns where the value lies to which the keys lead. */
  scanDocument(keys: readonly string[]): Span | undefined {
    this.#scanValue(0, keys);
    if (this.#next() !== '') this.#refuse();
    return this.#found;
  }

  /** `keys` lead from here to the value that is looked for. */
  #scanValue(depth: number, keys: readonly string[]): void {
    if (depth > 128) {
      throw failure('L_RESOURCE_LIMIT', 'JSON 嵌套超过本实现的 128 层限制。');
    }
    const first = this.#next();
    if (first === '{') this.#scanObject(depth + 1, keys);
    else if (first === '[') this.#scanArray(depth + 1);
    else if (first === '"') this.#readString();
    else this.#scanLiteral();
  }

  #scanObject(depth: number, [wanted, ...more]: readonly string[]): void {
    this.#at++;
    if (this.#skip('}')) return;
    const keys = new Set<string>();
    do {
      if (this.#next() !== '"') this.#refuse();
      const key = this.#readString();
      if (keys.has(key)) throw failure('E_JSON', `JSON 字段重复：${key}`);
      keys.add(key);
      if (!this.#skip(':')) this.#refuse();
      const start = this.#at;
      this.#scanValue(depth, key === wanted ? more : none);
      if (key === wanted && more.length === 0) this.#found = { start, end: this.#at };
    } while (this.#skip(','));
    if (!this.#skip('}')) this.#refuse();
  }

  #scanArray(depth: number): void {
    this.#at++;
    if (this.#skip(']')) return;
    do this.#scanValue(depth, none);
    while (this.#skip(','));
    if (!this.#skip(']')) this.#refuse();
  }

  #readString(): string {
    const start = this.#at;
    let plain = true;
    for (let end = start + 1; end < this.#text.length; end++) {
      const character = this.#text.charCodeAt(end);
      if (character === quote) {
        this.#at = end + 1;
        return plain
          ? this.#text.slice(start + 1, end)
          : this.#decodeString(this.#text.slice(start, end + 1));
      }
      if (character === backslash) end++;
      if (character === backslash || character < 0x20) plain = false;
    }
    return this.#refuse(this.#text.length);
  }

  #decodeString(quoted: string): string {
    try {
      const value: string = JSON.parse(quoted);
      if (value.isWellFormed()) return value;
    } catch {
      // A control character or an unknown escape is refused like half a surrogate pair.
    }
    return this.#refuse();
  }

  #scanLiteral(): void {
    literal.lastIndex = this.#at;
    if (!literal.test(this.#text)) this.#refuse();
    const value = Number(this.#text.slice(this.#at, literal.lastIndex));
    if (Math.abs(value) === Infinity) this.#refuse();
    this.#at = literal.lastIndex;
  }

  /** The character that comes next, past white space; empty at the end. */
  #next(): string {
    while (isSpace(this.#text.charCodeAt(this.#at))) this.#at++;
    return this.#text.charAt(this.#at);
  }

  #skip(character: string): boolean {
    const found = this.#next() === character;
    if (found) this.#at++;
    return found;
  }

  #refuse(index = this.#at): never {
    throw failure('E_JSON', `JSON 无效，位置 ${index}。`);
  }
}

const quote = 0x22;
const backslash = 0x5c;

function isSpace(character: number): boolean {
  return character === 0x20 || character === 0x0a || character === 0x0d || character === 0x09;
}
