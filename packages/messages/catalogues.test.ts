/*
 * Compares the Chinese and English catalogues text by text and checks that the formatter can read
 * each one. The nested groups are first flattened into maps from dotted keys to texts. The
 * remaining tests pin down formatting and merging with small made-up texts.
 */
import { describe, expect, test } from 'vitest';
import { accountCenterCatalogs } from './account-center.ts';
import { catalogs } from './catalogues.ts';
import { formatMessage, messageArgument } from './format-message.ts';
import { type Messages, mergeMessages } from './merge-messages.ts';

/**
 * A text 'x' under group 'a' gets the key 'a.x'; the path carries its dot along, so the top level
 * needs no special case.
 */
function listTexts(group: Messages, path = ''): [key: string, text: string][] {
  return Object.entries(group).flatMap(([name, value]) =>
    typeof value === 'string' ? [[path + name, value]] : listTexts(value, `${path}${name}.`),
  );
}

describe.each([
  ['every page', catalogs],
  ['the account centre', accountCenterCatalogs],
])('the texts of %s', (_, { zh: chinese, en: english }) => {
  const zh = new Map(listTexts(chinese));
  const en = new Map(listTexts(english));

  test('are there in both languages, with the same arguments', () => {
    expect([...en.keys()].sort()).toEqual([...zh.keys()].sort());
    // Sets ignore order and repetition, since a translation may move an argument or use it twice.
    const namesOf = (text = '') =>
      new Set([...text.matchAll(messageArgument)].map(([, name]) => name));
    const different = [...zh].filter(
      ([key, text]) => namesOf(text).symmetricDifference(namesOf(en.get(key))).size,
    );
    expect(different).toEqual([]);
  });

  test('can be read by the formatter', () => {
    // Whatever brace is left once the valid arguments are taken out belongs to one that the
    // pattern does not match, and would be shown to the reader as it stands.
    const odd = [...zh, ...en].filter(
      ([, text]) => !text.trim() || /[{}]/.test(text.replace(messageArgument, '')),
    );
    expect(odd).toEqual([]);
  });
});

// Values go in literally: '$&' is no replacement pattern, and a value '{v0}' is not filled in
// again. A '#' outside a plural stays, and a missing value becomes empty.
test.each([
  ['{v0, plural, one {# card} other {# cards}}', { v0: 1 }, '1 card'],
  ['{v0, plural, one {# card} other {# cards}}', { v0: 0 }, '0 cards'],
  ['{a, plural, one {# core} other {# cores}} · {b}', { a: 2000, b: '$&' }, '2000 cores · $&'],
  ["Couldn't read <b> {name}", { name: '{v0}', v0: 'no' }, "Couldn't read <b> {v0}"],
  ['[{missing}] # ', undefined, '[] # '],
])('%s with %j reads %j', (text, values, formatted) => {
  expect(formatMessage(text, values)).toBe(formatted);
});

test('a text that a language lacks is the Chinese one, and a group stays a group', () => {
  const source = { a: { b: '甲', c: '乙' }, d: '丙' };
  const merged = { a: { b: 'one', c: '乙' }, d: '丙', e: 'two' };
  expect(mergeMessages(source, { a: { b: 'one' }, e: 'two' })).toEqual(merged);
  // A text where the source has a group is ignored, so keys below that group still lead to texts.
  expect(mergeMessages(source, { a: 'text' })).toEqual(source);
});
