/*
 * Tests `setFields` on a small valid experiment card that each case overlays with its own previous
 * members. The tables cover what is kept, deleted or replaced, which input is refused, and how a
 * reported experiment is guarded against agents but not against other callers.
 */
import { describe, expect, test } from 'vitest';
import type { CardBody, JsonObject } from '#yarex4/types';
import { type CardFields, setFields } from './fields.ts';

const plain = { title: '实验', content: '重跑', role: 'experiment' } as const;
/**
 * Acts as a caller who is no agent unless the third argument says so.
 */
const set = (previous: Partial<CardBody>, fields: CardFields, byAgent = false) =>
  setFields({ ...plain, ...previous }, fields, { byAgent });
const withOwn = (members: JsonObject) => ({ extensions: { 'sylvent.card': members } });

describe('setting the fields of a card', () => {
  // Each row has a name, the members the card had before, the fields that are set, and what the
  // result holds besides `plain`.
  test.each<[string, Partial<CardBody>, CardFields, Partial<CardBody>]>([
    ['keeps what is not given', { scope: '成人' }, { title: '新' }, { scope: '成人', title: '新' }],
    [
      'deletes what is given empty',
      { scope: '成人', next: ['一'], ...withOwn({ category: 'a', nextKinds: ['question'] }) },
      { scope: '', next: [], category: false, importance: null },
      {},
    ],
    [
      'stores the next steps as titles, and their kinds apart',
      withOwn({ readingIndex: { a: 1 } }),
      { next: [{ kind: 'judgment', title: ' 一 ' }] },
      { next: ['一'], ...withOwn({ readingIndex: { a: 1 }, nextKinds: ['judgment'] }) },
    ],
    [
      'replaces a chart whole, and never deletes it',
      withOwn({ chart: { old: 1 } }),
      { chart: { new: 1 } },
      withOwn({ chart: { new: 1 } }),
    ],
    [
      'forgets who ran what is no experiment',
      { reportedExperiment: true },
      { role: null },
      { role: undefined },
    ],
  ])('%s', (_, previous, fields, expected) => {
    // `toEqual` treats an undefined member like a missing one, which is why the last row can write
    // `role: undefined` for a deleted role.
    expect(set(previous, fields)).toEqual({ ...plain, ...expected });
  });

  // `toThrow` looks for a part of the message, so a row may quote just a piece of it. The
  // importance of 0 shows that the default of 3 replaces a missing value, not a falsy one.
  test.each<[string, CardFields, string]>([
    ['a blank text', { content: ' \n' }, '卡片标题与内容不能为空。'],
    ['half an importance', { importance: 2.5 }, '重要级需要是 1～5 的整数。'],
    ['an importance of none', { importance: 0 }, '重要级需要是 1～5 的整数。'],
    ['next steps that are no list', { next: {} as never }, 'next 需要是数组。'],
    [
      'a question that was run elsewhere',
      { role: 'question', ranElsewhere: true },
      '只用于 role 为 experiment',
    ],
  ])('refuses %s', (_, fields, message) => {
    expect(() => set({}, fields)).toThrow(message);
  });

  test.each<[string, CardFields]>([
    ['says that we ran it', { ranElsewhere: false }],
    ['makes it a claim', { role: 'hypothesis' }],
  ])('keeps a reported experiment from an agent that %s', (_, fields) => {
    // Both changes end with a card that is no reported experiment: the first denies the report
    // outright, the second takes away the role that the mark depends on.
    expect(() => set({ reportedExperiment: true }, fields, true)).toThrow('保持来源实验');
    // The same change from somebody else goes through and drops the mark.
    expect(set({ reportedExperiment: true }, fields)).not.toHaveProperty('reportedExperiment');
  });
});
