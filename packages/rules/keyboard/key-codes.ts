const punctuation = {
  Backquote: '`~',
  Minus: '-_',
  Equal: '=+',
  BracketLeft: '[{',
  BracketRight: ']}',
  Backslash: '\\|',
  Semicolon: ';:',
  Quote: `'"`,
  Comma: ',<',
  Period: '.>',
  Slash: '/?',
};

const numpad = {
  NumpadAdd: '+',
  NumpadSubtract: '-',
  NumpadMultiply: '*',
  NumpadDivide: '/',
  NumpadDecimal: '.',
};

const named = ['Enter', 'Backspace', 'Delete', 'Tab', 'Space', 'Escape'];
const arrows = ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'];
const places = ['Home', 'End', 'PageUp', 'PageDown'];
const digits = [...'0123456789'];
export const functionKeys = Array.from({ length: 12 }, (_, index) => `F${index + 1}`);

/** The physical keys that a chord may end in, under the names that browsers give them. */
export const keyCodes: ReadonlySet<string> = new Set([
  ...[...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `Key${letter}`),
  ...digits.flatMap((digit) => [`Digit${digit}`, `Numpad${digit}`]),
  ...Object.keys(numpad),
  ...Object.keys(punctuation),
  ...named,
  ...arrows,
  ...places,
  ...functionKeys,
]);

/** What a key types, for keys that type one character; letters in upper case. */
export const characters: ReadonlyMap<string, string> = new Map([
  ...[...keyCodes].flatMap((code): [string, string][] => {
    const character = /^(?:Key|Digit|Numpad)(.)$/.exec(code)?.[1];
    return character ? [[code, character]] : [];
  }),
  ...Object.entries(numpad),
  ...Object.entries(punctuation).map(([code, [character = '']]) => [code, character] as const),
]);

/** The key of a code, or where a device sends no known one, of what the key is said to type. */
export function readKeyCode({ code, key }: { code?: string; key?: string }): string | null {
  if (code === 'NumpadEnter') return 'Enter';
  if (code && keyCodes.has(code)) return code;
  return key ? (keysByName.get(key) ?? keysByName.get(key.toUpperCase()) ?? null) : null;
}

const keysByName: ReadonlyMap<string, string> = new Map([
  ...[...keyCodes].flatMap((code): [string, string][] => {
    const character = /^(?:Key|Digit)(.)$/.exec(code)?.[1];
    return character ? [[character, code]] : [];
  }),
  ...functionKeys.map((name) => [name, name] as const),
  ...Object.entries(punctuation).flatMap(([code, typed]) =>
    [...typed].map((character) => [character, code] as const),
  ),
  ...[...named, ...arrows, ...places].map((name) => [name, name] as const),
  ...arrows.map((code) => [code.slice('Arrow'.length), code] as const),
  ['Return', 'Enter'],
  ['Del', 'Delete'],
  ['Esc', 'Escape'],
  ['Spacebar', 'Space'],
  [' ', 'Space'],
]);
