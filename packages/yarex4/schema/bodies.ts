/*
 * Defines the body of each type of record, along with the smaller shapes that these bodies share.
 * The record's schema finds a body by the name of its type plus `Body`, so renaming one here
 * breaks that link. Fields are described one by one first; the conditions in the last list then
 * tie them together, as where a material needs an origin, content or directory but may not have
 * both of the last two. These rules see the body alone, not the `refs` beside it, so whether a key
 * leads to a reference cannot be settled here.
 */
import {
  anyObject,
  choice,
  type Definitions,
  distinct,
  either,
  flag,
  has,
  list,
  not,
  object,
  when,
} from './notation.ts';

/**
 * An empty schema accepts every value, so a condition on it asks only whether the field is there.
 * A card with status `untested` must thus have the role `hypothesis`; with `supported` a further
 * rule wants at least one key in `statusBasis`. A `statusBasis` in turn needs a status, even when
 * its list is empty. Conditions on certain values use `choice` instead: a direct execution needs
 * `startedAt` and `inputFiles`, and also `endedAt` once its state is anything but `running`, while
 * a reported one may replace `inputFiles` by stating its limitations.
 */
const anything = {};

/** What the record of each type says. */
export const bodies: Definitions = {
  materialBody: object(
    { title: 'nonEmptyText' },
    {
      origin: 'origin',
      content: 'key',
      directory: 'directory',
      bibliography: 'bibliography',
      derivation: 'derivation',
      limitations: 'text',
      extensions: 'extensions',
    },
    [either(has('origin'), has('content'), has('directory')), not(has('content', 'directory'))],
  ),
  origin: object(
    {
      kind: either(
        choice('publication', 'web', 'dataset', 'user-statement', 'local-import', 'generated'),
        'namespace',
      ),
    },
    {
      uri: 'nonEmptyText',
      description: 'nonEmptyText',
      speaker: 'nonEmptyText',
      reportedAt: 'timestamp',
    },
    [either(has('uri'), has('description'))],
  ),
  directory: object(
    { selection: 'nonEmptyText', entries: list('pathFile') },
    { excluded: 'textList' },
  ),
  pathFile: object({ path: 'relativePath', file: 'key' }),
  bibliography: object(
    {},
    { authors: list('text'), title: 'text', venue: 'text', year: 'safeInteger', doi: 'text' },
  ),
  derivation: object(
    {
      inputs: 'nonEmptyKeyList',
      method: either(
        choice('pdf-text', 'ocr', 'model-transcription', 'conversion', 'analysis'),
        'namespace',
      ),
    },
    { tool: 'nonEmptyText', model: 'nonEmptyText', issues: 'textList' },
    [when({ method: choice('model-transcription') }, has('model'))],
  ),

  cardBody: object(
    { title: 'nonEmptyText', content: 'text' },
    {
      role: choice('background', 'question', 'hypothesis', 'experiment', 'evidence', 'judgment'),
      scope: 'nonEmptyText',
      status: choice(
        'untested',
        'supported',
        'weakened',
        'refuted',
        'inconclusive',
        'shelved',
        'proven',
      ),
      statusBasis: 'keyList',
      importance: { type: 'integer', minimum: 1, maximum: 5 },
      tags: distinct('nonEmptyText'),
      next: 'textList',
      inferred: flag,
      reportedExperiment: flag,
      extensions: 'extensions',
    },
    [
      when({ status: anything }, object({ role: choice('hypothesis') })),
      when({ statusBasis: anything }, object({ role: choice('hypothesis'), status: anything })),
      when({ reportedExperiment: anything }, object({ role: choice('experiment') })),
      when(
        { status: choice('supported', 'weakened', 'refuted', 'inconclusive', 'proven') },
        object({ statusBasis: 'nonEmptyKeyList' }),
      ),
    ],
  ),

  relationBody: object(
    {
      from: 'key',
      to: 'key',
      kind: either(
        choice('supports', 'weakens', 'grounds', 'raises', 'competes', 'related'),
        'namespace',
      ),
    },
    { meaning: 'text', extensions: 'extensions' },
    [when({ kind: 'namespace' }, object({ meaning: 'nonEmptyText' }))],
  ),

  taskBody: object(
    {
      title: 'nonEmptyText',
      brief: 'nonEmptyText',
      purpose: choice('explore', 'test', 'reproduce', 'collect', 'analyze'),
      inputs: 'keyList',
    },
    {
      criteria: list('criterion'),
      expectedOutputs: 'textList',
      stopConditions: 'text',
      environment: anyObject,
      resources: 'taskResources',
      extensions: 'extensions',
    },
  ),
  criterion: object(
    { id: 'key', subject: 'key' },
    {
      supports: 'nonEmptyText',
      weakens: 'nonEmptyText',
      refutes: 'nonEmptyText',
      inconclusive: 'nonEmptyText',
      limitations: 'text',
    },
    [either(has('supports'), has('weakens'), has('refutes'), has('inconclusive'))],
  ),
  taskResources: object({}, { basis: 'nonEmptyText' }),

  executionBody: object(
    {
      task: 'key',
      mode: choice('formal', 'trial'),
      capture: choice('direct', 'reported'),
      state: choice('running', 'completed', 'failed', 'cancelled', 'timed-out', 'interrupted'),
      inputs: 'keyList',
      outputs: list('pathFile'),
      executor: 'actor',
    },
    {
      inputFiles: list('pathFile'),
      startedAt: 'timestamp',
      endedAt: 'timestamp',
      logs: 'keyList',
      command: list('text'),
      environment: anyObject,
      resources: anyObject,
      error: 'text',
      limitations: 'text',
      correctionNote: 'text',
      extensions: 'extensions',
    },
    [
      when({ capture: choice('direct') }, has('startedAt', 'inputFiles')),
      when({ capture: choice('direct'), state: not(choice('running')) }, has('endedAt')),
      when(
        { capture: choice('reported') },
        either(has('inputFiles'), object({ limitations: 'nonEmptyText' })),
      ),
    ],
  ),

  observationBody: object(
    { basis: choice('observed', 'declared', 'derived'), summary: 'nonEmptyText' },
    {
      execution: 'key',
      outputs: 'keyList',
      sources: 'nonEmptyKeyList',
      inputs: 'nonEmptyKeyList',
      method: 'nonEmptyText',
      measurements: list('measurement', 1),
      failure: 'text',
      limitations: 'text',
      preliminary: flag,
      extensions: 'extensions',
    },
    [
      when({ basis: choice('observed') }, has('execution')),
      when({ basis: choice('declared') }, has('sources')),
      when({ basis: choice('derived') }, has('inputs', 'method')),
      when(
        { basis: choice('observed'), measurements: anything },
        object({ outputs: 'nonEmptyKeyList' }),
      ),
    ],
  ),
  measurement: object(
    { name: 'nonEmptyText', value: 'decimal' },
    {
      unit: 'text',
      uncertainty: 'text',
      conditions: { type: 'object', additionalProperties: { type: 'string' } },
    },
  ),

  assessmentBody: object(
    {
      subject: 'key',
      method: choice('empirical', 'proof', 'argument'),
      conclusion: choice('supports', 'weakens', 'refutes', 'inconclusive'),
      reasoning: 'nonEmptyText',
      evidence: 'nonEmptyKeyList',
    },
    { criteria: list('criteriaUse'), limitations: 'text', extensions: 'extensions' },
    [when({ criteria: anything }, object({ method: choice('empirical') }))],
  ),
  criteriaUse: object({
    task: 'key',
    ids: 'nonEmptyKeyList',
    observations: distinct('key', 1),
    timing: choice('preplanned', 'posthoc'),
  }),
};
