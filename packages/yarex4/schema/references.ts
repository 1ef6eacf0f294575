import {
  choice,
  type Definitions,
  either,
  has,
  list,
  not,
  object,
  shape,
  when,
} from './notation.ts';

/** What a reference must point at in these roles; in any other, whatever it likes. */
const roles = {
  recordTarget: ['related'],
  currentRecordTarget: ['from', 'to'],
  fixedRecordTarget: [
    'source',
    'derived-from',
    'basis',
    'evidence',
    'subject',
    'assessment',
    'task',
    'criteria',
  ],
  fixedTarget: ['proof', 'input'],
  fileTarget: ['content', 'file', 'output', 'log'],
};

/** Who did something, and what documents point at. */
export const references: Definitions = {
  actor: object(
    { kind: choice('human', 'agent', 'program'), name: 'nonEmptyText' },
    {
      model: 'nonEmptyText',
      version: 'nonEmptyText',
      onBehalfOf: 'nonEmptyText',
      identifier: 'nonEmptyText',
    },
    [when({ kind: choice('agent') }, has('model'))],
  ),
  attribution: {
    ...shape('actor'),
    ...object({ role: either(choice('author', 'recorder', 'executor', 'reviewer'), 'namespace') }),
  },

  reference: object(
    {
      key: 'key',
      rel: either(choice('mention', ...Object.values(roles).flat()), 'namespace'),
      target: 'target',
    },
    { locator: 'locator', label: 'text' },
    Object.entries(roles).map(([target, names]) =>
      when({ rel: choice(...names) }, object({ target })),
    ),
  ),

  target: either('recordTarget', 'fileTarget'),
  fixedTarget: either('fixedRecordTarget', 'fileTarget'),
  recordTarget: either('currentRecordTarget', 'fixedRecordTarget'),
  currentRecordTarget: object({ kind: choice('record'), id: 'uuid' }, {}, [
    not(has('repository')),
    not(has('revision')),
  ]),
  fixedRecordTarget: object({
    kind: choice('record'),
    id: 'uuid',
    repository: 'uuid',
    revision: 'revision',
  }),
  fileTarget: object(
    { kind: choice('file'), digest: 'digest', size: 'nonNegativeInteger' },
    { path: 'workspacePath', mediaType: 'text', locations: list('location') },
  ),

  location: either('gitLocation', 'urlLocation', 'extensionLocation'),
  gitLocation: object(
    { kind: choice('git'), revision: 'revision', path: 'relativePath' },
    { url: 'nonEmptyText' },
  ),
  urlLocation: object({ kind: choice('url'), url: 'httpUrl' }),
  extensionLocation: object({ kind: 'namespace' }),

  locator: {
    ...object(
      {},
      {
        page: 'positiveInteger',
        section: 'nonEmptyText',
        figure: 'nonEmptyText',
        table: 'nonEmptyText',
        path: 'relativePath',
        lines: 'lineRange',
        time: 'timeRange',
        quote: 'text',
        extensions: 'extensions',
      },
    ),
    minProperties: 1,
  },
  lineRange: object({ start: 'positiveInteger', end: 'positiveInteger' }),
  timeRange: object({
    start: { type: 'number', minimum: 0 },
    end: { type: 'number', minimum: 0 },
  }),
};
