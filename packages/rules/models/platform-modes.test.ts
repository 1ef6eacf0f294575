/*
 * Checks which modes the platform offers for a given catalogue, and which references name a mode.
 */
import { expect, test } from 'vitest';
import { platformModeId, platformModes } from './platform-modes.ts';

/**
 * Only this model accepts `high`. The preset `deep` wants `high` from `deepseek-v4-pro`, so it is
 * missing from the first case.
 */
const flash = { id: 'deepseek-flash', efforts: ['low', 'high'] };
const shallow = { id: 'deepseek-v4-pro', efforts: ['low'] };

// `reckless` has a suitable model and effort but is dropped, because only the ids of the presets
// are known.
test.each<[string, Parameters<typeof platformModes>[0], string[]]>([
  [
    'presets whose model thinks hard enough',
    { enabled: true, models: [shallow, flash] },
    ['fast → deepseek-flash low', 'standard → deepseek-flash high'],
  ],
  [
    "the platform's own modes, in its order",
    {
      enabled: true,
      models: [shallow, flash],
      modes: [
        { id: 'deep', model: 'deepseek-flash', effort: 'high' },
        { id: 'reckless', model: 'deepseek-flash', effort: 'low' },
        { id: 'fast', model: 'deepseek-v4-pro', effort: 'low' },
      ],
    },
    ['deep → deepseek-flash high', 'fast → deepseek-v4-pro low'],
  ],
  ['nothing while the platform is closed', { enabled: false, models: [flash] }, []],
])('the platform offers %s', (_, catalog, shown) => {
  const modes = platformModes(catalog);
  expect(modes.map(({ id, target, effort }) => `${id} → ${target.id} ${effort}`)).toEqual(shown);
});

// The whole reference must match, so neither a longer id nor a missing `mode/` part will do.
test.each([
  ['sylvent.platform/mode/deep', 'deep'],
  ['sylvent.platform/mode/deeper', null],
  ['sylvent.platform/deep', null],
  [null, null],
])('the reference %s names the mode %s', (ref, mode) => {
  expect(platformModeId(ref)).toBe(mode);
});
