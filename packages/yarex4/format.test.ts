/*
 * Holds the stored form of documents and the rules for identifiers and paths to exact results.
 * Valid input must give one exact text or place, and invalid input must throw with a given code or
 * message. The path cases go from the plain relative form, through the folders closed to users, to
 * whole lists.
 */
import { describe, expect, test } from 'vitest';
import {
  assetPath,
  canvasPath,
  conversationPath,
  json,
  pathsValid,
  pinName,
  recordPath,
  relativePath,
  turnPath,
  workspaceRelativePath,
} from './format.ts';

/**
 * Version 7 and variant 8, the two digits that later cases alter.
 */
const id = '0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b';
const hash = 'ab'.repeat(32);

// An integer-like key such as `"2"` moves to the front, as in any JavaScript object. `-0` loses
// its sign, and a lone surrogate stays escaped while U+007F is written raw.
test('a document is stored with its members in their order, numbered ones first', () => {
  const value = JSON.parse('{"b":1,"2":[],"a":{"x":[-0,1e21,"é\\u007f\\u0001\\ud800\\n"]}}');
  expect(json(value)).toBe(
    '{\n  "2": [],\n  "b": 1,\n  "a": {\n    "x": [\n      0,\n      1e+21,\n' +
      '      "é\u007f\\u0001\\ud800\\n"\n    ]\n  }\n}\n',
  );
});

test('every document has its place', () => {
  expect([
    recordPath(id),
    canvasPath(id),
    conversationPath('start'),
    turnPath(id, hash),
    assetPath(`sha256:${hash}`),
    pinName(`git:sha1:${'0'.repeat(40)}`),
  ]).toEqual([
    `yarex/records/${id}.json`,
    `yarex/canvases/${id}.json`,
    'yarex/conversations/start/conversation.json',
    `yarex/conversations/${id}/turns/${hash}.json`,
    `yarex/assets/ab/${hash}`,
    `refs/tags/yarex/pin/sha1/${'0'.repeat(40)}`,
  ]);
});

// `start` names a conversation but no turn, and `$` without the `m` flag does not match before a
// final line feed.
describe('what is no identifier gets no place', () => {
  test.each([
    ['upper case', () => recordPath(id.toUpperCase()), 'E_ID_MISMATCH'],
    ['a UUID of version 1', () => recordPath(id.replace('-7', '-1')), 'E_ID_MISMATCH'],
    ['a UUID of variant c', () => canvasPath(id.replace('-8', '-c')), 'E_ID_MISMATCH'],
    ['a line feed at the end', () => conversationPath('start\n'), 'E_ID_MISMATCH'],
    ['a way out', () => conversationPath('../start'), 'E_ID_MISMATCH'],
    ['a turn called start', () => turnPath('start', 'start'), 'E_ID_MISMATCH'],
    ['a digest without its kind', () => assetPath(hash), 'E_FIELD'],
    ['a short commit hash', () => pinName('git:sha1:abc'), 'E_GIT_TARGET'],
  ])('%s', (_, place, code) => {
    expect(place).toThrow(expect.objectContaining({ code }));
  });
});

describe('paths of files', () => {
  test.each(['a/.b', '...', 'a b/"c"', '-x', '中文/[1].txt'])('%s is one', (path) => {
    expect(relativePath(path)).toBe(path);
  });

  test.each(['', 'a//b', '/a', 'a/', './a', 'a/..', 'a\\b', 'a\0', undefined])(
    '%j is none',
    (path) => {
      expect(() => relativePath(path)).toThrow(expect.objectContaining({ code: 'E_PATH' }));
    },
  );

  // The `yarex` rule heeds case and looks only at the first segment, which must match whole.
  test.each(['yarex2/x', 'Yarex/x', 'a/yarex', '.gitignore', '.github/x'])(
    '%s is the user’s own',
    (path) => {
      expect(workspaceRelativePath(path)).toBe(path);
    },
  );

  // Folders of git are closed at any depth, in any case, and with dots or blanks after the name.
  test.each([
    'yarex',
    'yarex/x',
    '.git/config',
    '.sylvent/state',
    '.GIT/hooks/post-checkout',
    'sub/.git./config',
    'GIT~1/config',
  ])('%s is closed', (path) => {
    const message = `工作区文件不得位于协议或本机私有目录内：${path}`;
    expect(() => workspaceRelativePath(path)).toThrow(message);
  });

  test.each([
    [['b', 'a'], '文件路径须唯一并按 UTF-8 字节序排列。'],
    [['a', 'a'], '文件路径须唯一并按 UTF-8 字节序排列。'],
    [['😀', '\uffee'], '文件路径须唯一并按 UTF-8 字节序排列。'],
    [['a', 'a-b', 'a/b'], '文件与目录路径冲突：a/b'],
    [['x/a', 'x/a/b/c'], '文件与目录路径冲突：x/a/b/c'],
  ])('a list that holds %j is refused', (paths, message) => {
    const files = paths.map((file) => ({ file }));
    expect(() => pathsValid(files, 'file')).toThrow(message);
  });

  test('a sorted list without clashes passes', () => {
    pathsValid(['a-b', 'a/b', 'a/c', 'ab', '\uffee', '😀'].map((path) => ({ path })));
  });
});
