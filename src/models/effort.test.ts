/*
 * Checks which effort wins among the request, the settings and the model's default, and that a
 * refused one makes way for the next.
 */
import { expect, test } from 'vitest';
import { resolveModelEffort } from './effort.ts';

const model = { efforts: ['low', 'high'], defaultEffort: 'low' };

// The fourth row goes the whole way down: `max` and `x` are not among the model's efforts, so
// `low` remains. In the last row the default itself is not on the list, which leaves the empty
// text.
test.each([
  ['what was asked for', model, { requested: 'high', configured: 'low' }, 'high'],
  ['what the settings say', model, { requested: null, configured: 'high' }, 'high'],
  [
    'the settings, where the model cannot do more',
    model,
    { requested: 'max', configured: 'high' },
    'high',
  ],
  ['its default, where it can do neither', model, { requested: 'max', configured: 'x' }, 'low'],
  ['its default, when that is asked for', model, { requested: '', configured: 'high' }, 'low'],
  ['anything, when it does not say what it can do', {}, { requested: 'max' }, 'max'],
  ['nothing that is no effort', null, { requested: 'a b', configured: '--x' }, ''],
  ['what its service wants', { efforts: ['high'], defaultEffort: 'low' }, { requested: '' }, ''],
])('a model thinks as hard as %s', (_, model, choice, effort) => {
  expect(resolveModelEffort(model, choice)).toBe(effort);
});
