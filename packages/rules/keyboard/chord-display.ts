/*
 * Turns a stored chord into what people read on keys and into the form that native menus take.
 * Each function first has `parseChord` accept the chord, then splits it at `+` and translates the
 * names one by one through lookup tables. What is no chord gives an empty list, an empty text or
 * undefined, and never an error.
 */
import { detectPlatform, parseChord } from './chords.ts';
import type { Platform } from './commands.ts';
import { characters } from './key-codes.ts';

const macSymbols: Readonly<Record<string, string>> = {
  Mod: '⌘',
  Ctrl: '⌃',
  Alt: '⌥',
  Shift: '⇧',
  Enter: '↵',
  Backspace: '⌫',
  Delete: '⌦',
  Tab: '⇥',
};

/**
 * Used on both platforms, but on a Mac `macSymbols` is asked first, so `Mod` reads Ctrl only
 * elsewhere.
 */
const labels: Readonly<Record<string, string>> = {
  Mod: 'Ctrl',
  Escape: 'Esc',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  PageUp: 'PgUp',
  PageDown: 'PgDn',
};

/** What stands on the keys of a chord, one by one; nothing for what is no chord. */
export function formatChordTokens(chord: unknown, platform: Platform = detectPlatform()): string[] {
  // Splitting at `+` works because the plus key is written by name, as `NumpadAdd` or `Equal`.
  if (!parseChord(chord)) return [];
  return (chord as string)
    .split('+')
    .map((name) => (platform === 'mac' && macSymbols[name]) || labelOf(name));
}

export function formatChordText(chord: unknown, platform: Platform = detectPlatform()): string {
  return formatChordTokens(chord, platform).join(platform === 'mac' ? '' : '+');
}

/**
 * A name in neither table, such as `F5`, is shown as it is.
 */
function labelOf(name: string): string {
  return labels[name] ?? characters.get(name) ?? name;
}

const acceleratorNames: Readonly<Record<string, string>> = {
  Mod: 'CommandOrControl',
  Ctrl: 'Control',
  NumpadAdd: 'numadd',
  NumpadSubtract: 'numsub',
  NumpadMultiply: 'nummult',
  NumpadDivide: 'numdiv',
  NumpadDecimal: 'numdec',
};

/** The chord as native menus write it. */
export function toMenuAccelerator(chord: unknown): string | undefined {
  return parseChord(chord)
    ? (chord as string).split('+').map(toAcceleratorName).join('+')
    : undefined;
}

/**
 * The order matters: `characters` would turn `Numpad0` into a plain 0, so the pattern comes first
 * and pads its digit to `num0`. `ArrowLeft` falls through to the end and becomes `Left`.
 */
function toAcceleratorName(name: string): string {
  return (
    acceleratorNames[name] ??
    /^Numpad(\d)$/.exec(name)?.[1]?.padStart(4, 'num') ??
    characters.get(name) ??
    name.replace(/^Arrow/, '')
  );
}
