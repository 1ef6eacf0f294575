/*
 * Checks that numbers are written under their format codes as a sheet would show them, except that
 * digits are not rounded away. Dates are checked with both starting years.
 */
import { expect, test } from 'vitest';
import { createNumberFormat } from './number-format.ts';

// In binary, 0.07 times 100 is slightly more than 7, and the noise must go. The last value is
// beyond any date and falls back to the plain number.
test.each([
  ['General', 1234.5, '1234.5'],
  ['#,##0.00', 0.1 + 0.2, '0.3'],
  ['0.0%', 0.07, '7%'],
  ['0.00E+00', 6.02e23, '6.02e+23'],
  ['[Red]0.0', 1.25, '1.25'],
  ['yyyy-mm-dd', 45356, '2024-03-05'],
  ['[$-804]yyyy"年"m"月"d"日" aaaa;@', 45356, '2024年3月5日 星期二'],
  ['d mmm yy', 45356, '5 Mar 24'],
  ['yyyy/m/d hh:mm:ss', 45356.6041666667, '2024/3/5 14:30:00'],
  ['h:mm AM/PM', 0.5, '12:00 PM'],
  ['上午/下午h时mm分', 0.25, '上午6时00分'],
  ['mm:ss', 1 / 1440, '01:00'],
  ['[h]:mm', 1.5, '36:00'],
  ['d\\.m\\.yyyy', 1, '1.1.1900'],
  ['yyyy', 1e99, '1e+99'],
])('%s shows %d as %s', (code, value, shown) => {
  expect(createNumberFormat(code)(value)).toBe(shown);
});

test('some workbooks count from 1904', () => {
  expect(createNumberFormat('yyyy-mm-dd', { isDate1904: true })(0)).toBe('1904-01-01');
});
