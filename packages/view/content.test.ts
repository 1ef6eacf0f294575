/*
 * Checks the pure functions that compare card bodies, bring passages into a form that can be
 * searched for, and shorten measurements to a heading. Each table pairs an input with what must
 * come out, including differences that must not be smoothed away.
 */
import { expect, test } from 'vitest';
import { contentOf, measureOf, normalized } from './content.ts';

/**
 * Nested on purpose: an object within a list within an object shows that members are sorted at
 * every depth, while lists keep their order.
 */
const body = { title: '标题', tags: ['a', 'b'], more: { x: 1, y: [{ z: 2, w: 3 }] } };
test.each<[string, object, boolean]>([
  ['suggested next steps', { ...body, next: ['下一步'] }, true],
  [
    'the order of members',
    { more: { y: [{ w: 3, z: 2 }], x: 1 }, tags: ['a', 'b'], title: '标题' },
    true,
  ],
  ['the order of a list', { ...body, tags: ['b', 'a'] }, false],
  ['a text deep inside', { ...body, more: { x: 1, y: [{ z: 2, w: '3' }] } }, false],
])('whether bodies that differ in %s have the same content', (_, other, isSame) => {
  expect(contentOf(other as typeof body) === contentOf(body)).toBe(isSame);
});

// Both sides are normalized before they are compared, so the right column is a readable passage
// and not the normalized form.
test.each([
  ['spaced letters', 'T h e  re\u00adsult\n<!-- page 12 -->\n ﬁts 数\t据', 'The result fits 数据'],
  ['hyphenated words', 'well-known manip-\nulation', 'well-known manipulation'],
  ['the end of a line', 'the manip-', 'the manip'],
  ['the rows of a table', '| Base |  | −1.2 |', 'Base −1.2'],
])('a passage is the same whether a PDF has %s or not', (_, text, passage) => {
  expect(normalized(text)).toBe(normalized(passage));
});

// Hyphens go only between letters or between a letter and an end of the text. Here they stand
// before or between digits, and removing them would turn -3 into 3 and 5-2 into 52.
test('a passage keeps its signs', () => {
  expect(normalized('x = -3, 5-2 ')).toBe('x=-3,5-2');
});

// Only the first measurement gives name, value, unit and conditions; the others just count, which
// makes the 3 in the last heading. Empty conditions leave no member behind.
test.each([
  ['nothing', undefined, null],
  ['an empty list', [], null],
  ['one value', [{ name: 'F1', value: '0.9', conditions: {} }], { head: 'F1 0.9' }],
  [
    'several values',
    [
      { name: '时间', value: '3', unit: 's', conditions: { n: '5' } },
      { name: 'b', value: '1' },
      { name: 'c', value: '2' },
    ],
    { head: '时间 3s 等 3 项', conditions: { n: '5' } },
  ],
])('the measure of %s', (_, measurements, measure) => {
  expect(measureOf(measurements)).toEqual(measure);
});
