/*
 * Checks the fallbacks of the translator, and that keys named in other rules lead to texts.
 */
import { expect, test } from 'vitest';
import { KEYBINDING_COMMANDS, KEYBINDING_GROUPS } from '#rules/keyboard/commands';
import { mirrorPresets } from '#rules/mirrors';
import { translator } from './translator.ts';

test('each reader gets their language, and Chinese when there is no other', () => {
  const texts = ['en-US', 'zh', 'fr', undefined].map((language) =>
    translator(language)('ui.cards', { v0: 1 }),
  );
  expect(texts).toEqual(['1 card', '1 张卡片', '1 张卡片', '1 张卡片']);
  expect(translator('en')('desktop.startupStage.system-proxy')).toBe(
    'Reading system proxy settings…',
  );
  expect(translator('en')('ui.nobodyWroteThis' as 'ui.cards')).toBe('ui.nobodyWroteThis');
  // Every plain object inherits `constructor`, so this fails if the lookup takes inherited members
  // for messages.
  expect(translator('en')('ui.constructor' as 'ui.cards')).toBe('ui.constructor');
});

test('whatever the rules name by a key has a text', () => {
  const presets = Object.values(mirrorPresets).flatMap(({ options }) => options);
  const named = [...KEYBINDING_COMMANDS, ...KEYBINDING_GROUPS, ...presets];
  const keys = named.map(({ labelKey }) => labelKey);
  // A missing text shows as its own key, so equality finds the gaps, and the failure lists them.
  expect(keys.filter((key) => translator('en')(key) === key)).toEqual([]);
});
