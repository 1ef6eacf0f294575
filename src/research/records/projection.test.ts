/*
 * Checks what readers get from a stored record: project builds one from a type, body and
 * references, passes it through validateFormat and hands it to projectRecord with the revision,
 * time and user of its version. The tests then look at the projected body, the cites with the
 * outline drawn from them, and the author. The last test skips validation, as it is only about
 * attribution.
 */
import { describe, expect, test } from 'vitest';
import { outlineOf } from '#view/outline';
import type { YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { projectRecord } from './projection.ts';

const id = '0198c5a2-7a3e-7b1c-8d2e-0123456789ab';
const other = '0198c5a2-7a3e-7b1c-8d2e-0123456789ac';
const revision = `git:sha1:${'a'.repeat(40)}`;
/**
 * This is how readers see the target `fixed`: the record id, then the hash of `revision` in handle
 * form. Both are made from the same forty characters and have to change together.
 */
const version = `${other}~sha1-${'a'.repeat(40)}`;
const hash = 'b'.repeat(64);

/**
 * Without a revision this target projects to the bare id, while `fixed` names one version and
 * mostly projects to its handle.
 */
const current = { kind: 'record', id: other };
const fixed = { ...current, repository: id, revision };
/**
 * Projected objects carry the hash without the 'sha256:' prefix. The size of 7 is added up for the
 * folder, whose two files give 14.
 */
const file = { kind: 'file', digest: `sha256:${hash}`, size: 7 };

function project(type: string, body: object, refs: object[] = []) {
  const record = { format: 'yarex.record/4.1', id, type, refs, body } as unknown as YarexRecord;
  return projectRecord(validateFormat(record), { revision, time: '2026-01-01', user: '林' });
}

describe('readers find records and files where the stored body has keys', () => {
  // In the card, ref-1 is fixed and becomes a version handle, ref-2 has no revision and becomes a
  // bare id, and links to a file or to an unknown key stay as they are. Next steps pair with
  // nextKinds by position: 'B' takes 'judgment', and 'C' has no partner and falls back to
  // 'question'. The criteria of the task come out as supports, refutes, inconclusive, though
  // refutes is written first. In the execution, the log whose locator has the path 'compute.jsonl'
  // becomes computeLog, and the status comes from state, not from the 'no' in the result
  // extension.
  test.each([
    [
      'of a card',
      project(
        'card',
        {
          title: 'A',
          content:
            '[a](yarex:ref/ref-1) [b](yarex:ref/ref-2) [c](yarex:ref/file) [d](yarex:ref/no)',
          role: 'experiment',
          reportedExperiment: true,
          next: ['B', 'C'],
          extensions: { 'sylvent.card': { category: 'D', nextKinds: ['judgment'] } },
        },
        [
          { key: 'parent', rel: 'sylvent.parent', target: current },
          { key: 'ref-1', rel: 'basis', target: fixed },
          { key: 'ref-2', rel: 'related', target: current },
          { key: 'file', rel: 'mention', target: file },
        ],
      ),
      {
        parent: other,
        content: `[a](qel:${version}) [b](qel:${other}) [c](yarex:ref/file) [d](yarex:ref/no)`,
        category: 'D',
        ranElsewhere: true,
        next: [
          { kind: 'judgment', title: 'B' },
          { kind: 'question', title: 'C' },
        ],
      },
    ],
    [
      'of a file',
      project(
        'material',
        {
          title: 'A.pdf',
          content: 'content',
          origin: { kind: 'publication', uri: 'https://a.invalid', description: 'A' },
          derivation: { inputs: ['x'], method: 'model-transcription', model: 'm' },
        },
        [{ key: 'content', rel: 'content', target: { ...file, mediaType: 'application/pdf' } }],
      ),
      {
        name: 'A.pdf',
        origin: 'https://a.invalid',
        object: hash,
        byteSize: 7,
        mediaType: 'application/pdf',
        derivation: { inputs: ['x'], method: 'vision', model: 'm' },
      },
    ],
    [
      'of a folder',
      project(
        'material',
        {
          title: 'A',
          directory: {
            selection: 'a',
            entries: [
              { path: 'a', file: 'a' },
              { path: 'b', file: 'b' },
            ],
          },
        },
        [
          { key: 'a', rel: 'file', target: file },
          { key: 'b', rel: 'file', target: file },
        ],
      ),
      { name: 'A', origin: '', byteSize: 14 },
    ],
    [
      'of a relation',
      project('relation', { from: 'from', to: 'to', kind: 'raises' }, [
        { key: 'from', rel: 'from', target: current },
        { key: 'to', rel: 'to', target: { kind: 'record', id } },
      ]),
      { from: other, to: id, type: 'raises', meaning: '' },
    ],
    [
      'of a task',
      project('task', {
        title: 'A',
        brief: 'B',
        purpose: 'test',
        inputs: [],
        criteria: [
          { id: 'a', subject: 's', refutes: 'no', supports: 'yes' },
          { id: 'b', subject: 's', inconclusive: 'maybe' },
        ],
        extensions: { 'sylvent.runtime': { slug: 'a' } },
      }),
      { slug: 'a', criteria: 'supports: yes\nrefutes: no\ninconclusive: maybe' },
    ],
    [
      'of an execution',
      project(
        'execution',
        {
          task: 'task',
          mode: 'formal',
          capture: 'reported',
          limitations: 'x',
          state: 'completed',
          inputs: [],
          outputs: [{ path: 'a.csv', file: 'out' }],
          executor: { kind: 'program', name: 'A' },
          logs: ['log-1', 'log-2'],
          extensions: {
            'sylvent.runtime': { executorId: 'e' },
            'sylvent.result': { summary: 'S', status: 'no' },
          },
        },
        [
          { key: 'task', rel: 'task', target: fixed },
          { key: 'out', rel: 'output', target: file },
          { key: 'log-1', rel: 'log', target: file },
          { key: 'log-2', rel: 'log', target: file, locator: { path: 'compute.jsonl' } },
        ],
      ),
      {
        start: id,
        task: version,
        status: 'completed',
        summary: 'S',
        executor: { kind: 'program', name: 'A', id: 'e' },
        outputs: [{ path: 'a.csv', object: hash, byteSize: 7 }],
        log: hash,
        computeLog: hash,
      },
    ],
  ])('%s', (_, { body }, expected) => {
    // Only the members listed are compared, so further members in the projected body do not fail a
    // case.
    expect(body).toMatchObject(expected);
  });
});

test('a citation tells what it is good for', () => {
  // The role of a cite depends on the relation and on the target: an input that is a record
  // becomes a source, but an input that is a file becomes an artifact. The parent yields no cite.
  // 'derived-from' gives the bare id even though its target is fixed.
  const refs = [
    { key: 'a', rel: 'related', target: current },
    { key: 'b', rel: 'assessment', target: fixed },
    { key: 'c', rel: 'input', target: fixed, locator: { lines: { start: 3, end: 3 } } },
    { key: 'd', rel: 'input', target: file },
    { key: 'e', rel: 'derived-from', target: fixed },
    { key: 'f', rel: 'sylvent.parent', target: current },
  ];
  const card = project('card', { title: 'A', content: '' }, refs);
  expect(card.cites).toEqual([
    { record: other, as: 'experiment' },
    { record: version, as: 'basis' },
    { record: version, as: 'source', locator: { lines: '3' } },
    { object: hash, as: 'artifact' },
    { record: other, as: 'derived-from' },
  ]);
  // The artifact has no record and so is missing from the outline. Of the four records left, the
  // basis and the source count as bases; the related and derived-from ones do not.
  expect(outlineOf(card)).toEqual({
    type: 'card',
    cites: [other, version, version, other],
    bases: [version, version],
  });
});

// Without attribution the user of the version is the author. A program is shown as an agent acting
// for that user, with 'unknown' for the model it lacks, while an attributed human is shown alone.
test.each([
  [undefined, { kind: 'human', name: '林' }],
  [
    { kind: 'human', name: 'A', identifier: 'a' },
    { kind: 'human', name: 'A', identifier: 'a' },
  ],
  [
    { kind: 'program', name: 'P' },
    { kind: 'agent', name: 'P', model: 'unknown', for: '林' },
  ],
])('%j made a version', (actor, author) => {
  // An undefined actor spreads to nothing, so the record then has no attribution member at all.
  // The empty body is enough because this record goes straight to projectRecord.
  const record = {
    format: 'yarex.record/4.1',
    id,
    type: 'card',
    refs: [],
    body: {},
    ...(actor && { attribution: [{ ...actor, role: 'author' }] }),
  } as unknown as YarexRecord;
  expect(projectRecord(record, { revision, time: '', user: '林' }).author).toEqual(author);
});
