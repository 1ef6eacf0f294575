/*
 * Pins which address each download gets and which custom mirrors are refused.
 */
import { expect, test } from 'vitest';
import { mirrorKeys, mirrorPresets, resolveMirrors, validMirrors } from './mirrors.ts';

const official = { pypi: null, npm: null, huggingface: null, speech: null, ctan: null };

test('downloads come from the chosen source, and from custom mirrors where there are any', () => {
  expect(resolveMirrors('global', undefined)).toEqual(official);
  // An empty value leaves the preset in force, while `official` overrides it with null.
  expect(resolveMirrors('china', { pypi: 'official', ctan: '' })).toEqual({
    ...Object.fromEntries(mirrorKeys.map((key) => [key, mirrorPresets[key].default])),
    pypi: null,
  });
  // The trailing slashes tell the keys apart: pypi keeps its address as written, npm loses both.
  const own = 'http://localhost:8080/simple//';
  expect(resolveMirrors('global', { pypi: own, npm: own })).toEqual({
    ...official,
    pypi: own,
    npm: 'http://localhost:8080/simple',
  });
  // The unknown key `gems` voids the whole object, so the valid pypi entry is ignored too.
  expect(resolveMirrors('global', { pypi: own, gems: own })).toEqual(official);
});

// Plain http is accepted for this computer alone. The endless address has 18 + 300 = 318
// characters, over the limit of 300.
test.each([
  ['another key', { gems: 'https://a.example' }],
  ['a list', ['https://a.example']],
  ['http on another computer', { npm: 'http://a.example/' }],
  ['a second line', { pypi: 'https://a.example/\n--extra' }],
  ['no address', { pypi: 'a.example' }],
  ['a number', { pypi: 1 }],
  ['an endless address', { pypi: `https://a.example/${'a'.repeat(300)}` }],
])('custom mirrors are refused with %s', (_, value) => {
  expect(validMirrors(value)).toBe(false);
});
