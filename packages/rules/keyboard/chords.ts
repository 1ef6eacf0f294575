import type { Platform } from './commands.ts';
import { functionKeys, keyCodes, readKeyCode } from './key-codes.ts';

/** `Mod` is the Command key on macOS and Control elsewhere; `Ctrl` is Control on macOS only. */
export interface Chord {
  readonly mod: boolean;
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  /** One of `keyCodes`. */
  readonly code: string;
}

/** The one way to write a chord: `Mod+Ctrl+Alt+Shift+KeyA`; null for a key that none can end in. */
export function buildChord({ mod, ctrl, alt, shift, code }: Partial<Chord>): string | null {
  if (!code || !keyCodes.has(code)) return null;
  const modifiers = [mod && 'Mod', ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift'];
  return [...modifiers.filter(Boolean), code].join('+');
}

/** Null unless the chord is written as `buildChord` writes it. */
export function parseChord(chord: unknown): Chord | null {
  if (typeof chord !== 'string') return null;
  const pieces = chord.split('+');
  const [mod, ctrl, alt, shift] = modifierNames.map((name) => pieces.includes(name));
  const parsed = { mod, ctrl, alt, shift, code: pieces.at(-1) } as Chord;
  return buildChord(parsed) === chord ? parsed : null;
}

/** Reads what a person might write, such as `Shift+Mod+a`. */
export function normalizeChord(text: unknown): string | null {
  if (typeof text !== 'string') return null;
  const pieces = text.split('+').filter(Boolean);
  const name = pieces.pop();
  const isKnown = pieces.every((piece) => modifierNames.includes(piece));
  if (!isKnown || new Set(pieces).size < pieces.length) return null;
  const [mod, ctrl, alt, shift] = modifierNames.map((modifier) => pieces.includes(modifier));
  return buildChord({ mod, ctrl, alt, shift, code: readKeyCode({ code: name, key: name }) ?? '' });
}

const modifierNames = ['Mod', 'Ctrl', 'Alt', 'Shift'];

/** They carry the system's own editing and quitting. */
export const RESERVED_CHORDS: readonly string[] = [
  'Mod+KeyC',
  'Mod+KeyV',
  'Mod+KeyX',
  'Mod+KeyZ',
  'Mod+Shift+KeyZ',
  'Mod+KeyQ',
  'Mod+KeyH',
  'Mod+KeyM',
  'Escape',
];

export type ChordVerdict =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: 'invalid' | 'reserved' | 'modifier_required' };

/** Whether somebody may give this chord to a command. */
export function validateCustomChord(chord: unknown): ChordVerdict {
  const parsed = parseChord(chord);
  if (!parsed) return { ok: false, reason: 'invalid' };
  if (RESERVED_CHORDS.includes(chord as string)) return { ok: false, reason: 'reserved' };
  const { mod, ctrl, alt, code } = parsed;
  return mod || ctrl || alt || typesNothing.includes(code)
    ? { ok: true }
    : { ok: false, reason: 'modifier_required' };
}

const typesNothing = ['Backspace', 'Delete', ...functionKeys];

interface KeyEvent {
  readonly code?: string;
  readonly key?: string;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
}

export function chordFromDomEvent(
  event: KeyEvent | null | undefined,
  platform: Platform = detectPlatform(),
): string | null {
  if (!event || isModifier(event)) return null;
  const { altKey: alt, shiftKey: shift, ctrlKey: control, metaKey: meta } = event;
  const code = readKeyCode(event) ?? undefined;
  if (platform === 'mac') return buildChord({ mod: meta, ctrl: control, alt, shift, code });
  return meta ? null : buildChord({ mod: control, alt, shift, code });
}

/** The same for a key that the desktop shell sees before a page does. */
export function chordFromShellInput(
  input:
    | {
        readonly code?: string;
        readonly key?: string;
        readonly alt: boolean;
        readonly shift: boolean;
        readonly control: boolean;
        readonly meta: boolean;
      }
    | null
    | undefined,
  platform?: Platform,
): string | null {
  if (!input) return null;
  const { code, key, alt, shift, control, meta } = input;
  const event = { code, key, altKey: alt, shiftKey: shift, ctrlKey: control, metaKey: meta };
  return chordFromDomEvent(event, platform);
}

function isModifier({ code = '', key = '' }: { code?: string; key?: string }): boolean {
  return (
    /^(?:(?:Meta|Control|Alt|Shift|OS)(?:Left|Right)|CapsLock)$/.test(code) ||
    /^(?:Meta|Control|Alt|Shift|CapsLock|OS|Super)$/.test(key)
  );
}

/** Where nothing names the platform, it is taken for a Mac. */
export function detectPlatform(): Platform {
  const { navigator, process } = globalThis as {
    navigator?: { platform?: string };
    process?: { platform?: string };
  };
  const name = navigator?.platform || process?.platform;
  return !name || /mac|iphone|ipad|darwin/i.test(name) ? 'mac' : 'other';
}
