/*
 * Checks the two ways of dealing with names that some system cannot hold: `safeFilename` and
 * `safeRelativePath` change them until they fit, while `assertPortableRelative` refuses them and
 * otherwise returns the path untouched. The last table covers taking the file name from a path of
 * any system.
 */
import { describe, expect, test } from 'vitest';
import {
  assertPortableRelative,
  crossPlatformBasename,
  safeFilename,
  safeRelativePath,
} from './safe-names.ts';

describe('a file name for every system', () => {
  // A name may have 80 characters and 180 bytes, whichever is reached first. With `.pdf`, 58
  // characters of three bytes make 178 bytes and a 59th would make 181, whereas plain letters stop
  // at 76 + 4 characters. An ending of more than 16 characters, dot included, is cut like the rest
  // of the name.
  test.each([
    ['a name that is fine', '图 1.png', '图 1.png'],
    ['a device of Windows', 'CON.txt', '_CON.txt'],
    ['a device of Windows in other digits', 'lpt¹', '_lpt¹'],
    ['no device', 'console', 'console'],
    ['dots and blanks around', ' .hidden. ', 'hidden'],
    ['forbidden characters', 'a/b:c\u0007', 'a_b_c_'],
    ['composed letters', 'e\u0301.txt', '\u00e9.txt'],
    ['nothing that can stay', ' .. ', 'file'],
    ['a long name with an extension', `${'数'.repeat(100)}.pdf`, `${'数'.repeat(58)}.pdf`],
    ['a long name without one', '数'.repeat(70), '数'.repeat(60)],
    ['a long name of letters', `${'a'.repeat(100)}.pdf`, `${'a'.repeat(76)}.pdf`],
    ['characters of two units', '😀'.repeat(100), '😀'.repeat(45)],
    ['an extension that is too long', `a.${'b'.repeat(100)}`, `a.${'b'.repeat(78)}`],
    ['a blank where the name is cut', `${'a'.repeat(75)} b.pdf`, `${'a'.repeat(75)}.pdf`],
  ])('%s', (_, name, expected) => {
    expect(safeFilename(name)).toBe(expected);
  });

  test('a name without anything usable becomes the cleaned fallback', () => {
    expect(safeFilename('', '.笔记?')).toBe('笔记_');
  });
});

describe('paths placed into one folder', () => {
  // A numbered name may take 179 bytes, so 59 × 3 + 2 for `-2` just fits. `图/a.txt` is taken
  // because the set also holds the lower-case form of `图/A.txt`.
  test.each([
    [
      'the same path again',
      ['out/a.txt', 'out/a.txt', 'out/a.txt'],
      ['out/a.txt', 'out/a-2.txt', 'out/a-3.txt'],
    ],
    ['names that clean to the same', ['a?.txt', 'a*.txt'], ['a_.txt', 'a_-2.txt']],
    ['names that differ in case only', ['图/A.txt', '图/a.txt'], ['图/A.txt', '图/a-2.txt']],
    ['a long name', ['数'.repeat(60), '数'.repeat(60)], ['数'.repeat(60), `${'数'.repeat(59)}-2`]],
  ])('%s', (_, paths, expected) => {
    // Shared by the calls of one case, which must run in order since each adds the path it gave
    // out.
    const used = new Set<string>();
    expect(paths.map((path) => safeRelativePath(path, used))).toEqual(expected);
  });

  test('a path that leaves the folder is refused', () => {
    expect(() => safeRelativePath('../a')).toThrow('文件路径无效。');
  });
});

describe('a path that not every system can hold', () => {
  // A part may have 240 bytes: 81 characters of three bytes make 243, while the 80 in the next
  // test just fit.
  test.each([
    ['a/b?c', '工作区路径包含 Windows 或跨平台非法字符：a/b?c'],
    ['a./b', '工作区路径段不能以句点或空格结尾：a./b'],
    ['a/Lpt1.log.gz', '工作区路径包含 Windows 保留设备名：a/Lpt1.log.gz'],
    ['数'.repeat(81), `工作区路径段过长：${'数'.repeat(81)}`],
    ['/a', '文件路径无效。'],
  ])('%s', (path, message) => {
    expect(() => assertPortableRelative(path)).toThrow(message);
  });

  test('every other path is given back', () => {
    // A leading dot and a blank inside a part are accepted here, although `safeFilename` would
    // strip the dot.
    const path = `输入 1/.config/${'数'.repeat(80)}`;
    expect(assertPortableRelative(path)).toBe(path);
  });
});

// Windows rules split at both kinds of slash, so they serve for every system; a trailing slash and
// a drive such as `C:` are dropped.
test.each([
  ['C:\\数据\\结果.CSV', '结果.CSV'],
  ['/home/a/b/', 'b'],
  ['C:a.txt', 'a.txt'],
  ['e\u0301', '\u00e9'],
  [undefined, ''],
])('the last part of %j', (path, expected) => {
  expect(crossPlatformBasename(path)).toBe(expected);
});
