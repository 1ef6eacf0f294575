/*
 * Holds the catalogue of keyboard commands as one compact table and expands it into full records.
 * Each row gives the id, scope, label, default key and, where needed, the places that let the key
 * through and further options. The mapping derives the group from the id, the message key from the
 * label and a lookup object from the list of places. The result is offered as an ordered list and
 * as a map by id, both holding the same objects.
 */
import type { MessageKey } from '#messages/catalogues';

/**
 * Windows and Linux are both `other`.
 */
export type Platform = 'mac' | 'other';
export type KeybindingScope = 'manuscript' | 'space' | 'chat' | 'window' | 'global';
/**
 * A bare value holds for both platforms. The object form is for keys that differ, such as
 * `Ctrl+Backquote` on a Mac and `Mod+Backquote` elsewhere.
 */
export type PerPlatform<Value> = Value | { readonly mac: Value; readonly other: Value };

export interface KeybindingCommand {
  /**
   * Also the key under which a user's own choice is stored, so renaming one orphans the choices
   * already made for it.
   */
  readonly id: string;
  readonly group: string;
  readonly labelKey: MessageKey;
  readonly scope: KeybindingScope;
  /**
   * Must be spelled exactly as `buildChord` writes it, with modifiers in the order Mod, Ctrl, Alt,
   * Shift; `parseChord` takes nothing else.
   */
  readonly defaultKey: PerPlatform<string>;
  /**
   * Further chords that trigger the command by default, such as `Mod+NumpadAdd` beside
   * `Mod+Equal`. They follow the same spelling.
   */
  readonly defaultAliases?: PerPlatform<readonly string[]>;
  /** What has the focus and still leaves this key to the workbench. */
  readonly passthrough: { readonly [place in Passthrough]?: boolean };
  /** The hosted website does without this command. */
  readonly clientOnly?: boolean;
}

/** An embedded web page; a terminal on macOS; a terminal on Windows or Linux. */
type Passthrough = 'browser' | 'terminalMac' | 'terminalWin';

/**
 * The first part of a command id has to be one of these, apart from `workbench`, which is filed
 * under `layout`.
 */
const groups = ['layout', 'chat', 'space', 'tabs', 'manuscript'] as const;
/**
 * The `as const` keeps the label a template of the known ids instead of a plain string, so it can
 * still be checked against the message keys.
 */
export const KEYBINDING_GROUPS = groups.map((id) => {
  return { id, labelKey: `shortcuts.groups.${id}` as const };
});

/** Where several commands share a key, the scope with the higher number has it. */
export const KEYBINDING_SCOPES: Readonly<Record<KeybindingScope, number>> = {
  manuscript: 3,
  space: 3,
  chat: 3,
  window: 2,
  global: 1,
};

/**
 * A tuple, so the position decides the meaning. A row that needs `more` but no passthrough has to
 * give an empty list in between.
 */
type Row = readonly [
  id: string,
  scope: KeybindingScope,
  label: string,
  defaultKey: PerPlatform<string>,
  passthrough?: readonly Passthrough[],
  more?: Pick<KeybindingCommand, 'defaultAliases' | 'clientOnly'>,
];

/**
 * Short names that keep the rows of the table narrow.
 */
const web = 'browser';
const mac = 'terminalMac';
const win = 'terminalWin';
/**
 * Lets a row write `{ clientOnly }` as a shorthand property.
 */
const clientOnly = true;

// biome-ignore format: a table is read by its columns
const table: readonly Row[] = [
  ['workbench.toggleSidebar', 'global', 'toggleSidebar', 'Mod+KeyB', [web, mac]],
  ['workbench.toggleChat', 'global', 'toggleChat', 'Mod+KeyJ', [web, mac]],
  ['workbench.togglePanelBar', 'global', 'togglePanelBar', 'Mod+Alt+KeyB', [web, mac, win]],
  ['workbench.toggleMaximizePane', 'window', 'toggleMaximizePane', 'Mod+Backslash', [web, mac, win]],
  ['workbench.search', 'global', 'search', 'Mod+KeyK', [web, mac]],
  ['workbench.openOverview', 'global', 'openOverview', 'Mod+Shift+KeyO', [web, mac, win]],
  ['workbench.newTerminal', 'global', 'newTerminal', { mac: 'Ctrl+Backquote', other: 'Mod+Backquote' }, [web, mac, win], { clientOnly }],
  ['workbench.navigateBack', 'global', 'navigateBack', { mac: 'Mod+BracketLeft', other: 'Alt+ArrowLeft' }, [mac]],
  ['workbench.navigateForward', 'global', 'navigateForward', { mac: 'Mod+BracketRight', other: 'Alt+ArrowRight' }, [mac]],
  ['workbench.openSettings', 'global', 'openSettings', 'Mod+Comma', [web, mac, win]],
  ['workbench.openShortcuts', 'global', 'openShortcuts', 'Mod+Slash', [web, mac, win]],
  ['workbench.zoomIn', 'global', 'zoomInWorkbench', 'Mod+Equal', [web], { defaultAliases: ['Mod+Shift+Equal', 'Mod+NumpadAdd'], clientOnly }],
  ['workbench.zoomOut', 'global', 'zoomOutWorkbench', 'Mod+Minus', [web], { defaultAliases: ['Mod+NumpadSubtract'], clientOnly }],
  ['workbench.resetZoom', 'global', 'resetZoom', 'Mod+Digit0', [web], { defaultAliases: ['Mod+Numpad0'], clientOnly }],
  ['chat.newConversation', 'global', 'newConversation', 'Mod+KeyN', [web, mac], { defaultAliases: ['Mod+Shift+KeyN'] }],
  ['chat.focusInput', 'global', 'focusInput', 'Mod+KeyL', [mac]],
  ['chat.stopReply', 'global', 'stopReply', 'Mod+Period', [web, mac, win]],
  ['chat.findInConversation', 'chat', 'findInConversation', 'Mod+KeyF'],
  ['chat.previousTab', 'chat', 'previousChatTab', 'Mod+Alt+ArrowLeft'],
  ['chat.nextTab', 'chat', 'nextChatTab', 'Mod+Alt+ArrowRight'],
  ['space.fitView', 'space', 'fitView', 'Mod+Alt+Digit0', [], { defaultAliases: ['Mod+Alt+Numpad0'] }],
  ['space.zoomIn', 'space', 'zoomIn', 'Mod+Alt+Equal', [], { defaultAliases: ['Mod+Alt+Shift+Equal', 'Mod+Alt+NumpadAdd'] }],
  ['space.zoomOut', 'space', 'zoomOut', 'Mod+Alt+Minus', [], { defaultAliases: ['Mod+Alt+NumpadSubtract'] }],
  ['space.selectAll', 'space', 'selectAllCards', 'Mod+Shift+KeyA'],
  ['space.citeSelected', 'space', 'citeSelectedCards', 'Mod+KeyI'],
  ['space.removeCards', 'space', 'removeSelectedCards', 'Backspace', [], { defaultAliases: ['Delete'] }],
  ['space.undo', 'space', 'undoSpace', 'Mod+KeyZ'],
  ['space.redo', 'space', 'redoSpace', 'Mod+Shift+KeyZ', [], { defaultAliases: ['Ctrl+KeyY'] }],
  ['tabs.closeActive', 'window', 'closeActiveTab', 'Mod+KeyW', [web, mac]],
  ['tabs.previous', 'window', 'previousTab', 'Mod+Shift+BracketLeft', [web, mac, win], { defaultAliases: { mac: ['Ctrl+Shift+Tab'], other: ['Mod+Shift+Tab'] } }],
  ['tabs.next', 'window', 'nextTab', 'Mod+Shift+BracketRight', [web, mac, win], { defaultAliases: { mac: ['Ctrl+Tab'], other: ['Mod+Tab'] } }],
  ['manuscript.save', 'manuscript', 'saveFile', 'Mod+KeyS', [], { clientOnly }],
  ['manuscript.compile', 'manuscript', 'compileLatex', 'Mod+Enter', [], { clientOnly }],
];

/** In the order in which they are listed, resolved and preferred. */
export const KEYBINDING_COMMANDS: readonly KeybindingCommand[] = table.map(
  ([id, scope, label, defaultKey, passthrough = [], more]) => {
    // `workbench.search` gives `workbench`, and `chat.focusInput` gives `chat`.
    const [group = ''] = id.split('.');
    // The label is a plain string in a row, so the cast hides a misspelt one from the compiler.
    // Places become flags: `[web, mac]` turns into `{ browser: true, terminalMac: true }`, and a
    // place that is not listed stays undefined. `more` is spread last and adds nothing when the
    // row has none.
    return {
      id,
      group: group === 'workbench' ? 'layout' : group,
      labelKey: `shortcuts.commands.${label}` as MessageKey,
      scope,
      defaultKey,
      passthrough: Object.fromEntries(passthrough.map((place) => [place, true])),
      ...more,
    };
  },
);

/**
 * Ids must be unique: of two equal ones the map would keep the later, while the list would still
 * hold both.
 */
export const KEYBINDING_COMMAND_MAP: ReadonlyMap<string, KeybindingCommand> = new Map(
  KEYBINDING_COMMANDS.map((command) => [command.id, command]),
);
