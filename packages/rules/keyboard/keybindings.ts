/*
 * Merges the default keys of the commands with the user's overrides and answers questions about
 * the result. Everything passes through resolveKeybindings, which builds a fresh map on each call
 * and keeps no state: matchCommand picks one binding for a pressed chord, findConflicts lists the
 * others that would answer to it, and shouldBypassTerminal builds on matchCommand to decide
 * whether a focused terminal gives the chord up. Chords are compared as exact strings, so a caller
 * has to pass the same spelling that the bindings hold.
 */
import { isObject } from '#base/is-object';
import {
  type Chord,
  detectPlatform,
  normalizeChord,
  parseChord,
  RESERVED_CHORDS,
  validateCustomChord,
} from './chords.ts';
import {
  KEYBINDING_COMMAND_MAP,
  KEYBINDING_COMMANDS,
  KEYBINDING_SCOPES,
  type KeybindingCommand,
  type KeybindingScope,
  type PerPlatform,
  type Platform,
} from './commands.ts';
import { functionKeys } from './key-codes.ts';

export interface ResolvedKeybinding {
  readonly command: KeybindingCommand;
  /** Null while the command has no key. */
  readonly chord: string | null;
  /**
   * Empty as soon as the user has an entry for the command, even an unreadable one.
   */
  readonly aliases: readonly string[];
  /**
   * True where the resulting chord differs from the default; storing the default itself leaves it
   * false.
   */
  readonly customized: boolean;
}

/** What may be stored as `general.keybindings`: a chord for a command, or null for none. */
export function validKeybindings(value: unknown): value is Record<string, string | null> {
  // One unknown command or refused chord rejects the whole object, while an empty object passes.
  // resolveKeybindings is more lenient: it skips unknown ids and judges each entry alone.
  return (
    isObject(value) &&
    Object.entries(value).every(
      ([id, chord]) =>
        KEYBINDING_COMMAND_MAP.has(id) && (chord === null || validateCustomChord(chord).ok),
    )
  );
}

/** Every command with its keys, in the order of the commands. */
export function resolveKeybindings(
  overrides: unknown,
  platform: Platform = detectPlatform(),
): Map<string, ResolvedKeybinding> {
  const custom = isObject(overrides) ? overrides : {};
  return new Map(
    KEYBINDING_COMMANDS.map((command): [string, ResolvedKeybinding] => {
      const standard = defaultChordForCommand(command, platform);
      // A missing entry and a stored null differ: the first keeps the default chord and its
      // aliases, the second takes the key away.
      if (!Object.hasOwn(custom, command.id)) {
        const aliases = defaultAliases(command, platform);
        return [command.id, { command, chord: standard, aliases, customized: false }];
      }
      const wanted = custom[command.id];
      // A value that does not parse falls back to the default chord, so a damaged setting cannot
      // leave the command without its key.
      const chord = wanted === null || parseChord(wanted) ? (wanted as string | null) : standard;
      return [command.id, { command, chord, aliases: [], customized: chord !== standard }];
    }),
  );
}

export function defaultChordForCommand(
  command: KeybindingCommand | string,
  platform: Platform = detectPlatform(),
): string | null {
  // An id that is not in the map ends up as an empty object here, and so as null below.
  const { defaultKey } =
    (typeof command === 'string' ? KEYBINDING_COMMAND_MAP.get(command) : command) ?? {};
  return defaultKey ? normalizeChord(forPlatform(defaultKey, platform)) : null;
}

/** Whose keys they are: what the user chose, and where. */
interface Keyboard {
  readonly overrides: unknown;
  readonly platform?: Platform;
}

/** The command that a pressed chord means where these scopes are active. */
export function matchCommand(
  chord: string | null,
  {
    overrides,
    platform,
    activeScopes = ['global'],
  }: Keyboard & { readonly activeScopes?: readonly KeybindingScope[] },
): ResolvedKeybinding | null {
  if (!chord) return null;
  // The scope outweighs the kind of match. With scope values 1 and 0, an alias in the first ranks
  // 1 * 2 + 0 = 2 and beats a main chord in the second with 0 * 2 + 1 = 1; within one scope the
  // main chord beats an alias.
  const candidates = [...resolveKeybindings(overrides, platform).values()]
    .filter((binding) => activeScopes.includes(binding.command.scope) && hasChord(binding, chord))
    .map((binding) => ({
      binding,
      rank: KEYBINDING_SCOPES[binding.command.scope] * 2 + Number(binding.chord === chord),
    }));
  return candidates.sort((a, b) => b.rank - a.rank)[0]?.binding ?? null; // equal ones keep their order
}

export type KeybindingConflict =
  | { type: 'command'; id: string; command: KeybindingCommand; chord: string | null }
  | { type: 'sendKey'; id: 'general.sendKey' };

/** Who else would answer to a chord if this command had it. */
export function findConflicts(
  commandId: string,
  {
    chord,
    overrides,
    platform,
    sendKey = 'enter',
  }: Keyboard & { readonly chord: string | null; readonly sendKey?: string },
): KeybindingConflict[] {
  const target = KEYBINDING_COMMAND_MAP.get(commandId);
  if (!chord || !target) return [];
  // The target is left out by identity, which relies on the map and the list holding the same
  // command objects. The reported chord is the other command's main one, so it may differ from the
  // chord asked about, or be null, when an alias matched.
  const conflicts: KeybindingConflict[] = [...resolveKeybindings(overrides, platform).values()]
    .filter(({ command }) => command !== target && overlapsScope(command.scope, target.scope))
    .filter((binding) => hasChord(binding, chord))
    .map(({ command, chord }) => ({ type: 'command', id: command.id, command, chord }));
  // Sending a message is a setting and not a command, so the map above cannot contain it.
  if (sendKey === 'mod-enter' && chord === 'Mod+Enter' && overlapsScope(target.scope, 'chat')) {
    conflicts.push({ type: 'sendKey', id: 'general.sendKey' });
  }
  return conflicts;
}

/** Whether both may have the focus at once; two different panels never do. */
export function overlapsScope(a?: KeybindingScope | null, b?: KeybindingScope | null): boolean {
  if (!a || !b) return false;
  return a === b || [a, b].some((scope) => scope === 'global' || scope === 'window');
}

/** Whether a chord pressed in a terminal means the workbench and not the program in it. */
export function shouldBypassTerminal(
  chord: string | null,
  { overrides, platform = detectPlatform() }: Keyboard,
): boolean {
  const pressed = parseChord(chord);
  // Reserved chords are turned down before any binding is looked up, so an override cannot claim
  // them here.
  if (!chord || !pressed || RESERVED_CHORDS.includes(chord)) return false;
  // Commands of single panels are left out, even if they have this chord.
  const binding = matchCommand(chord, { overrides, platform, activeScopes: ['window', 'global'] });
  if (!binding || isControlLetter(pressed, platform)) return false;
  const { customized, command } = binding;
  const { terminalMac = false, terminalWin = false } = command.passthrough;
  const isFunctionKey = functionKeys.includes(pressed.code);
  // On a Mac the command's own permission is enough; without it, a chord that the user chose needs
  // Mod or a function key.
  if (platform === 'mac') return terminalMac || (customized && (pressed.mod || isFunctionKey));
  if (!customized) return terminalWin;
  // Elsewhere a chosen chord needs more than Mod and an ordinary key: Mod+Comma passes by its
  // code, Mod+Digit1 stays with the terminal.
  return pressed.shift || pressed.alt || isFunctionKey || terminalSafe.includes(pressed.code);
}

/** Terminals live by Control and a letter: Control+C, D, W … always stay theirs. */
function isControlLetter({ mod, ctrl, alt, shift, code }: Chord, platform: Platform): boolean {
  // Mod counts as Control except on a Mac, where the two are separate keys. Shift or Alt lifts the
  // protection, so Control+Shift+C may reach the workbench.
  const control = platform === 'mac' ? ctrl && !mod : mod;
  return control && !alt && !shift && /^Key[A-Z]$/.test(code);
}

const terminalSafe = [
  'Backquote',
  'Backslash',
  'Slash',
  'Comma',
  'Period',
  'Tab',
  'BracketLeft',
  'BracketRight',
];

function hasChord({ chord, aliases }: ResolvedKeybinding, wanted: string): boolean {
  return chord === wanted || aliases.includes(wanted);
}

function defaultAliases({ defaultAliases = [] }: KeybindingCommand, platform: Platform): string[] {
  // Aliases that cannot be normalized are dropped, so the list holds no null.
  return forPlatform(defaultAliases, platform)
    .map(normalizeChord)
    .filter((chord) => chord !== null);
}

function forPlatform<Value extends string | readonly string[]>(
  value: PerPlatform<Value>,
  platform: Platform,
): Value {
  // A list is an object too, so the `mac` key is what tells a value per platform from a shared
  // one. The type check comes first because `in` throws on a string.
  return typeof value === 'object' && 'mac' in value ? value[platform] : value;
}
