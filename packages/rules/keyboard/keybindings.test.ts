/*
 * Checks the path of a shortcut from a written or pressed key to the command that it triggers. The
 * first group covers single chords: reading, building, showing and validating them. The second
 * runs the real command table through resolving, storing, matching and conflict search, so a
 * change to a default key can fail here. The last table decides which chords a focused terminal
 * gives up to the workbench. Expected values often come in pairs, for a Mac and for other
 * platforms.
 */
import { describe, expect, test } from 'vitest';
import { formatChordText, toMenuAccelerator } from './chord-display.ts';
import {
  chordFromDomEvent,
  chordFromShellInput,
  normalizeChord,
  parseChord,
  validateCustomChord,
} from './chords.ts';
import { KEYBINDING_COMMANDS } from './commands.ts';
import {
  findConflicts,
  matchCommand,
  resolveKeybindings,
  shouldBypassTerminal,
  validKeybindings,
} from './keybindings.ts';

describe('a chord', () => {
  test.each([
    ['Mod+Shift+KeyR', 'Mod+Shift+KeyR'],
    ['Shift+Mod+r', 'Mod+Shift+KeyR'],
    ['Mod+Mod+KeyA', null],
    ['Mod+', null],
    ['Mod+A+KeyB', null],
    ['Ctrl+Esc', 'Ctrl+Escape'],
    ['Alt+f5', 'Alt+F5'],
  ])('written as %s is %s', (text, chord) => {
    // Normalising mends order, case and short names, but refuses a repeated modifier, a missing
    // key and an unknown piece before the key.
    expect(normalizeChord(text)).toBe(chord);
    // Parsing is strict where normalising is lenient: only a text that is already in its final
    // form passes.
    expect(parseChord(text) !== null).toBe(text === chord);
  });

  // An event with no modifier held; each case lays its own fields over it.
  const none = { altKey: false, shiftKey: false, ctrlKey: false, metaKey: false };
  // The same press differs by platform: Control is `Ctrl` on a Mac and `Mod` elsewhere, where a
  // chord with the Meta key is none at all. Without a code, the typed `+` leads back to the
  // `Equal` key.
  test.each([
    ['Shift alone', { code: 'ShiftLeft', key: 'Shift', shiftKey: true }, null, null],
    ['Control and =', { code: 'Equal', key: '=', ctrlKey: true }, 'Ctrl+Equal', 'Mod+Equal'],
    ['Command and B', { code: 'KeyB', key: 'b', metaKey: true }, 'Mod+KeyB', null],
    ['Enter on the keypad', { code: 'NumpadEnter', key: 'Enter' }, 'Enter', 'Enter'],
    ['a key without a code', { code: '', key: '+', altKey: true }, 'Alt+Equal', 'Alt+Equal'],
    ['a key that nobody knows', { code: 'Lang1', key: 'HangulMode' }, null, null],
  ])('pressed as %s', (_, event, mac, other) => {
    expect(chordFromDomEvent({ ...none, ...event }, 'mac')).toBe(mac);
    expect(chordFromDomEvent({ ...none, ...event }, 'other')).toBe(other);
  });

  test('reaches the desktop shell as it reaches a page', () => {
    const input = { code: 'KeyW', key: 'w', alt: false, shift: true, control: false, meta: true };
    expect(chordFromShellInput(input, 'mac')).toBe('Mod+Shift+KeyW');
  });

  // `Mod+b` is no chord because the key must be written `KeyB`, so it shows as empty text and has
  // no accelerator.
  test.each([
    ['Mod+Shift+KeyO', '⌘⇧O', 'Ctrl+Shift+O', 'CommandOrControl+Shift+O'],
    ['Ctrl+Alt+ArrowLeft', '⌃⌥←', 'Ctrl+Alt+←', 'Control+Alt+Left'],
    ['Mod+Numpad0', '⌘0', 'Ctrl+0', 'CommandOrControl+num0'],
    ['Mod+NumpadAdd', '⌘+', 'Ctrl++', 'CommandOrControl+numadd'],
    ['Backspace', '⌫', 'Backspace', 'Backspace'],
    ['Mod+Backquote', '⌘`', 'Ctrl+`', 'CommandOrControl+`'],
    ['PageUp', 'PgUp', 'PgUp', 'PageUp'],
    ['Mod+b', '', '', undefined],
  ])('%s is shown as %s and %s', (chord, mac, other, accelerator) => {
    expect(formatChordText(chord, 'mac')).toBe(mac);
    expect(formatChordText(chord, 'other')).toBe(other);
    expect(toMenuAccelerator(chord)).toBe(accelerator);
  });

  // Shift alone is not enough for a letter, since Shift+A still types. Function keys and Delete
  // type nothing and may stand without a modifier.
  test.each([
    ['Escape', 'reserved'],
    ['KeyA', 'modifier_required'],
    ['Shift+KeyA', 'modifier_required'],
    ['Mod+a', 'invalid'],
    ['F5', undefined],
    ['Shift+Delete', undefined],
    ['Mod+KeyA', undefined],
  ])('%s, chosen by somebody, is %s', (chord, reason) => {
    expect(validateCustomChord(chord)).toEqual(reason ? { ok: false, reason } : { ok: true });
  });
});

describe('the keys of the commands', () => {
  test('are all chords, and no two commands share one where both can have the focus', () => {
    for (const platform of ['mac', 'other'] as const) {
      for (const { command, chord, aliases } of resolveKeybindings({}, platform).values()) {
        expect([chord, ...aliases].every((key) => parseChord(key))).toBe(true);
        // Each command is tested with its own default chord, so an empty list also shows that it
        // does not conflict with itself.
        expect(findConflicts(command.id, { chord, overrides: {}, platform })).toEqual([]);
      }
    }
    // Has to be raised or lowered with the table when a command is added or removed.
    expect(KEYBINDING_COMMANDS).toHaveLength(33);
  });

  test('follow what the user chose', () => {
    // Three special choices: one equal to the default, null for no key, and a text that is no
    // chord.
    const chosen = { 'space.removeCards': 'Backspace', 'chat.focusInput': null, 'tabs.next': 'x' };
    const bindings = resolveKeybindings({ ...chosen, 'workbench.search': 'F3' }, 'other');
    const shown = ['space.removeCards', 'chat.focusInput', 'tabs.next', 'workbench.search'].map(
      (id) => {
        const { chord, aliases, customized } = bindings.get(id) ?? {};
        return [chord, aliases, customized];
      },
    );
    // Choosing the default again does not count as customised, yet it drops the alias `Delete`.
    // The invalid choice falls back to the default chord and loses its aliases as well.
    expect(shown).toEqual([
      ['Backspace', [], false],
      [null, [], true],
      ['Mod+Shift+BracketRight', [], false],
      ['F3', [], true],
    ]);
  });

  test('may be stored only when each of them is allowed', () => {
    expect(validKeybindings({ 'chat.focusInput': null, 'workbench.search': 'F3' })).toBe(true);
    // Refused although it is this command's own default, because the chord is reserved.
    expect(validKeybindings({ 'space.undo': 'Mod+KeyZ' })).toBe(false);
    expect(validKeybindings({ 'space.fly': 'F3' })).toBe(false);
    expect(validKeybindings(['F3'])).toBe(false);
  });

  test('mean the command of the place that has the focus', () => {
    // Puts `space.fitView` on the chord that `workbench.search` has by default, so that the cases
    // below can show which scope wins.
    const pressed = (chord: string, ...scopes: ('chat' | 'space' | 'global')[]) =>
      matchCommand(chord, {
        overrides: { 'space.fitView': 'Mod+KeyK' },
        platform: 'other',
        activeScopes: scopes,
      })?.command.id;
    expect(pressed('Mod+Alt+ArrowLeft', 'chat', 'global')).toBe('chat.previousTab');
    expect(pressed('Mod+Alt+ArrowLeft', 'global')).toBeUndefined();
    expect(pressed('Alt+ArrowLeft', 'global')).toBe('workbench.navigateBack');
    // The space scope ranks above the global one, whatever the order in which the active scopes
    // are given.
    expect(pressed('Mod+KeyK', 'global', 'space')).toBe('space.fitView');
    expect(pressed('Mod+KeyK', 'global')).toBe('workbench.search');
  });

  // Chat and space do not compete, so `space.fitView` may take the chord of the search in a
  // conversation. A global command meets every narrower scope, so `chat.stopReply` collides with
  // compiling and with the send key, which is a setting and not a command.
  test.each([
    ['chat.focusInput', 'Mod+KeyK', ['workbench.search']],
    ['space.fitView', 'Mod+KeyF', []],
    ['chat.stopReply', 'Mod+Enter', ['manuscript.compile', 'general.sendKey']],
    ['manuscript.compile', 'Mod+Enter', []],
  ])('%s with %s stands in the way of %j', (id, chord, others) => {
    const conflicts = findConflicts(id, {
      chord,
      overrides: {},
      platform: 'mac',
      sendKey: 'mod-enter',
    });
    expect(conflicts.map((conflict) => conflict.id)).toEqual(others);
  });
});

// By default the row of the command decides for each platform, so `Mod+Equal` stays in the
// terminal. Once the user moves that command to F3 or `Mod+Shift+KeyL`, the chord reaches the
// workbench on both. A chosen `Ctrl+KeyT` still belongs to the terminal.
test.each([
  ['Mod+KeyB', {}, true, false],
  ['Ctrl+KeyC', {}, false, false],
  ['Mod+KeyC', {}, false, false],
  ['Mod+Alt+KeyB', {}, true, true],
  ['Mod+Equal', {}, false, false],
  ['Mod+KeyK', {}, true, false],
  ['F3', { 'workbench.zoomIn': 'F3' }, true, true],
  ['Ctrl+KeyT', { 'workbench.search': 'Ctrl+KeyT' }, false, false],
  ['Mod+Shift+KeyL', { 'workbench.zoomIn': 'Mod+Shift+KeyL' }, true, true],
])('%s pressed in a terminal', (chord, overrides, mac, other) => {
  expect(shouldBypassTerminal(chord, { overrides, platform: 'mac' })).toBe(mac);
  expect(shouldBypassTerminal(chord, { overrides, platform: 'other' })).toBe(other);
});
