/*
 * Checks which new versions of a record may follow an old one. Each case hands `assertContinues` a
 * pair of executions or assessments that differ in one respect, and expects silence or a certain
 * message. The builders fill in everything else alike, so the difference alone decides.
 */
import { describe, expect, test } from 'vitest';
import type { YarexRecord } from '#yarex4/types';
import { assertContinues } from './record-rules.ts';

/**
 * The path and the digest vary independently: the same digit under another path is a moved file,
 * another digit is other content.
 */
const file = (path: string, digit: string) => ({
  kind: 'file',
  path,
  digest: `sha256:${digit.repeat(64)}`,
  size: 1,
});

/**
 * `body` is spread last, so a case overrides just the members it names.
 */
function execution(body: object, input: object = file('a.csv', 'a')): YarexRecord {
  return {
    format: 'yarex.record/4.1',
    id: '00000000-0000-4000-8000-000000000001',
    type: 'execution',
    refs: [
      { key: 'task', rel: 'task', target: { kind: 'record', id: 'task' } },
      { key: 'input', rel: 'input', target: input },
    ] as never,
    body: {
      task: 'task',
      mode: 'trial',
      state: 'running',
      inputs: ['input'],
      outputs: [],
      ...body,
    },
  };
}
const done = { state: 'completed' };
/**
 * Differs from `done` by the note alone, which makes it both a valid correction and, further down,
 * the earlier version whose note must not be used again.
 */
const noted = { ...done, correctionNote: '日志取错了' };

describe('an execution', () => {
  test.each<[string, YarexRecord, YarexRecord]>([
    ['ends', execution({}), execution(done)],
    ['knows that an input has moved', execution({}), execution({}, file('b.csv', 'a'))],
    ['is corrected with a note', execution(done), execution(noted)],
  ])('%s', (_, previous, next) => {
    expect(() => assertContinues(previous, next)).not.toThrow();
  });

  // The last column is a part of the message. Four cases fail for want of a new note; the one that
  // runs again brings one, and so gets past that check to the ban on reopening.
  test.each<[string, YarexRecord, YarexRecord, string]>([
    ['gets another input', execution({}), execution({}, file('a.csv', 'b')), 'correctionNote'],
    ['gets another mode', execution({}), execution({ mode: 'formal' }), 'correctionNote'],
    [
      'changes after its end',
      execution(done),
      execution({ ...done, error: 'x' }),
      'correctionNote',
    ],
    [
      'repeats its old note',
      execution(noted),
      execution({ ...noted, error: 'x' }),
      'correctionNote',
    ],
    [
      'runs again',
      execution(done),
      execution({ correctionNote: '重跑' }),
      '不能把已结束执行改回运行中',
    ],
  ])('never silently %s', (_, previous, next, message) => {
    expect(() => assertContinues(previous, next)).toThrow(message);
  });
});

// From `a` at 1 to `a` at 2 the id stays, which passes; from `a` to `b` it changes, although the
// revision is equal.
test('an assessment keeps its subject, of which it may take a newer version', () => {
  const assessment = (id: string, revision: string) =>
    ({
      type: 'assessment',
      refs: [{ key: 'claim', rel: 'subject', target: { kind: 'record', id, revision } }],
      body: { subject: 'claim' },
    }) as never;
  expect(() => assertContinues(assessment('a', '1'), assessment('a', '2'))).not.toThrow();
  expect(() => assertContinues(assessment('a', '1'), assessment('b', '1'))).toThrow('必须新建 ID');
});
