/*
 * Checks which values pass as model names and which as reasoning efforts, each row pairing an
 * input with its verdict.
 */
import { expect, test } from 'vitest';
import { isValidEffortId } from './efforts.ts';
import { isModelName } from './model-names.ts';

// One leading letter or digit plus up to 127 further characters gives the limit of 128.
test.each([
  ['gpt-5.2-codex', true],
  ['sylvent.platform/mode/fast', true],
  ['a'.repeat(128), true],
  ['a'.repeat(129), false],
  ['-model', false],
  ['gpt 5', false],
  ['gpt-5\n', false],
  ['', false],
  [5, false],
])('%j names a model: %s', (name, isName) => {
  expect(isModelName(name)).toBe(isName);
});

test.each([
  ['', true],
  ['xHigh_2', true],
  ['a'.repeat(33), false],
  ['very high', false],
  [null, false],
])('%j is a reasoning effort: %s', (effort, isEffort) => {
  expect(isValidEffortId(effort)).toBe(isEffort);
});
