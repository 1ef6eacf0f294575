import { Readable } from 'node:stream';
import { sha256 } from '#system/digest';

/** JSON that is ready to be sent. Larger texts take it in as it is, without a copy. */
export interface JsonText {
  /** The first byte is a comma, so that the text can follow another one. */
  readonly pieces: readonly [Uint8Array, ...Piece[]];
  /** Texts with the same tag say the same. */
  readonly tag: string;
}

type Piece = Uint8Array | readonly Piece[];

export function jsonText(value: unknown): JsonText {
  const bytes = encode(`,${JSON.stringify(value)}`);
  return { pieces: [bytes], tag: tagOf(bytes) };
}

export function jsonList(items: readonly JsonText[]): JsonText {
  return enclose(items, ['[', ']']);
}

/** An object with some members that are texts already. */
export function jsonObject(plain: object, members: Readonly<Record<string, JsonText>>): JsonText {
  const fields = JSON.stringify(plain).slice(1, -1);
  const texts = Object.entries(members).map(([name, text]): JsonText => {
    const key = `,${JSON.stringify(name)}:`;
    return { pieces: [encode(key), withoutComma(text)], tag: key + text.tag };
  });
  if (fields) texts.unshift({ pieces: [encode(`,${fields}`)], tag: fields });
  return enclose(texts, ['{', '}']);
}

/** Gives whoever reads slowly no more than they can take. */
export function streamText(text: JsonText): Readable {
  return Readable.from(flatten(withoutComma(text)));
}

function* flatten(pieces: readonly Piece[]): Generator<Uint8Array> {
  for (const piece of pieces) {
    if (piece instanceof Uint8Array) yield piece;
    else yield* flatten(piece);
  }
}

function enclose(texts: readonly JsonText[], [open, close]: readonly [string, string]): JsonText {
  const [first, ...others] = texts;
  const content = first ? [withoutComma(first), ...others.map(({ pieces }) => pieces)] : [];
  return {
    pieces: [encode(`,${open}`), content, encode(close)],
    tag: tagOf(open + texts.map(({ tag }) => tag).join()),
  };
}

function withoutComma({ pieces: [first, ...others] }: JsonText): readonly Piece[] {
  return [first.subarray(1), ...others];
}

function encode(text: string): Uint8Array {
  return encoder.encode(text);
}

const encoder = new TextEncoder();

function tagOf(text: string | Uint8Array): string {
  return sha256(text).slice(0, 32);
}
