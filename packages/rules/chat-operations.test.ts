/*
 * Pins how chat operations are checked and recognised, how attachments are cut off a request, and
 * how the changes of a turn are merged, ordered and shortened. The cases are tables of input and
 * expected result, run against pure functions, so no case depends on another. Refusals are told
 * apart by their message, which therefore counts as part of the behaviour.
 */
import { describe, expect, test } from 'vitest';
import {
  continuePaperRequest,
  draftTaskRequest,
  firstChatChanges,
  mergeChatChanges,
  messageOperation,
  normalizeOperation,
  orderChatChanges,
  splitChatAttachments,
} from './chat-operations.ts';

// Ids are trimmed before duplicates are dropped, so 'a' and ' a' become one, and unknown fields
// such as `other` are left out rather than refused.
describe('an operation sent with a message', () => {
  test.each([
    [null, null],
    [{ kind: 'summary', other: 1 }, { kind: 'summary' }],
    [
      { kind: 'next-step', title: ' 比较基线 ' },
      { kind: 'next-step', title: '比较基线' },
    ],
    [
      { kind: 'sync-manuscript', selectedIds: ['a', ' a', 'b'] },
      { kind: 'sync-manuscript', selectedIds: ['a', 'b'] },
    ],
  ])('%j is taken as %j', (value, operation) => {
    expect(normalizeOperation(value)).toEqual(operation);
  });

  // The long inputs stand one past their limits: 161 characters against 160, and 201 ids against
  // 200. `toString` is refused because only own keys of the title table count, not inherited ones.
  test.each([
    ['summary', '操作类型无效。'],
    [[{ kind: 'summary' }], '操作类型无效。'],
    [{ kind: 'toString' }, '操作类型无效。'],
    [{ kind: 'summary', title: 'x' }, '操作名称无效。'],
    [{ kind: 'next-step', title: 'x'.repeat(161) }, '操作名称无效。'],
    [{ kind: 'next-step', title: ' ' }, '操作名称无效。'],
    [{ kind: 'summary', selectedIds: [] }, '操作参数无效。'],
    [{ kind: 'sync-manuscript', selectedIds: Array(201).fill('a') }, '操作参数无效。'],
  ])('%j is refused', (value, message) => {
    // A string given to `toThrow` only has to occur within the message of the error.
    expect(() => normalizeOperation(value)).toThrow(message);
  });
});

describe('a message shows', () => {
  test.each([
    ['the title that it was given', { operation: { kind: 'next-step', title: '比较' } }, '比较'],
    ['the title of its operation', { operation: { kind: 'critique' } }, '审视猜想'],
    ['its text when it has no operation', { operation: null }, undefined],
    ['its text when nobody knows the operation', { operation: { kind: 'x' } }, undefined],
    ['the old request for a draft', { request: draftTaskRequest, focusIds: ['a'] }, '拟定任务书'],
    ['the same words without a card', { request: draftTaskRequest }, undefined],
    [
      'the old request to read on',
      { request: continuePaperRequest, focusIds: ['a'] },
      '继续整理论文',
    ],
    ['papers alone', { request: '\n\n附上文件：`a.pdf`、`b c.PDF`\n' }, '整理论文'],
    ['papers with a question', { request: '讲了什么？附上文件：`a.pdf`' }, undefined],
    ['other files', { request: '附上文件：`a.pdf`、`b.csv`' }, undefined],
    ['nothing', {}, undefined],
  ])('%s', (_, message, title) => {
    // The empty request stands in for messages that give none. An undefined title means that no
    // operation was found, as `?.` turns null into undefined. The old draft and continue requests
    // need a focused card, while a request of nothing but PDF names does not.
    expect(messageOperation({ request: '', ...message })?.title).toBe(title);
  });
});

test.each([
  ['看图\n\n附上文件：`a/图 1.png`、`b.csv` ', '看图', ['a/图 1.png', 'b.csv']],
  ['附上文件：a.png', '附上文件：a.png', []],
  ['附上文件：`a` 在哪？', '附上文件：`a` 在哪？', []],
])('the files attached to %j', (request, text, files) => {
  // The list must end the text and each name must stand in backticks; otherwise the request comes
  // back unchanged with no files.
  expect(splitChatAttachments(request)).toEqual({ text, files });
});

test('what a turn changed more than once is listed once', () => {
  const changes = [
    { kind: 'card', id: 'a', title: '旧', change: 'add' },
    { kind: 'file', path: 'a', change: 'edit' },
    { kind: 'card', id: 'a', title: '新', change: 'edit' },
    { kind: 'file', path: 'a', change: 'remove' },
  ];
  // The card was added and then edited, so it keeps 'add' under its newer title, while the removal
  // of the file replaces its edit. Both are called `a` and stay apart because the kind is part of
  // the key.
  expect(mergeChatChanges(changes)).toEqual([
    { kind: 'card', id: 'a', title: '新', change: 'add' },
    { kind: 'file', path: 'a', change: 'remove' },
  ]);
});

describe('the changes of a turn', () => {
  // The index becomes the id, so the two cards differ although they have the same kind.
  const [paper, card, other, task] = ['material', 'card', 'card', 'experiment'].map((kind, id) => ({
    kind,
    id: String(id),
  })) as [object, object, object, object];
  // The first counts as a page image, in spite of its upper-case extension; the second has no page
  // number and is an ordinary file.
  const [page, table] = [{ path: 'a/page-3.PNG' }, { path: 'a/page.csv' }];

  test('begin with findings and end with pages of papers', () => {
    const ordered = orderChatChanges([paper, card, task], [page, table]);
    expect(ordered).toEqual([card, task, table, paper, page]);
  });

  test.each([
    ['records and a file', [paper, card, other, task], [page], [card, other, page]],
    ['one record and files', [paper], [page, table], [paper, page, table]],
    ['records alone', [paper, card, other, task], [], [card, other, task]],
    ['a file alone', [], [page], [page]],
  ])('are shown by three: %s', (_, records, files, shown) => {
    // With four records and a file, two findings come first, then the file takes the third place
    // from the experiment. With one record, the files fill the places that are left.
    expect(firstChatChanges<object, object>(records, files)).toEqual(shown);
  });
});
