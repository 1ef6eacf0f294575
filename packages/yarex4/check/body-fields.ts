import type { BodyOf, PathFile, StandardType } from '#yarex4/types';

/** A reference key in a field of a body, with what its reference may be. */
export interface FieldKey {
  readonly key: string;
  readonly roles: readonly string[];
  /** A file or a record of one type; without it the role alone decides. */
  readonly target?: StandardType | 'file';
}

/** Every key that the fields of a record's body hold; links in its text are not among them. */
export function fieldKeys({
  type,
  body,
}: {
  readonly type: string;
  readonly body: object;
}): FieldKey[] {
  const read = fieldsOf[type as StandardType] as ((body: unknown) => FieldKey[][]) | undefined;
  return read?.(body).flat() ?? [];
}

const fieldsOf: { readonly [Type in StandardType]: (body: BodyOf[Type]) => FieldKey[][] } = {
  material: ({ content, directory, derivation }) => [
    fields(content, ['content'], 'file'),
    fields(directory?.entries.map(fileKey), ['file'], 'file'),
    fields(derivation?.inputs, ['derived-from'], 'material'),
  ],
  card: ({ statusBasis }) => [fields(statusBasis, ['assessment'], 'assessment')],
  relation: ({ from, to }) => [fields(from, ['from']), fields(to, ['to'])],
  task: ({ inputs, criteria = [] }) => [
    fields(inputs, ['input']),
    ...criteria.map(({ subject }) => fields(subject, ['subject'], 'card')),
  ],
  execution: ({ task, inputs, logs, inputFiles, outputs }) => [
    fields(task, ['task'], 'task'),
    fields(inputs, ['input']),
    fields(logs, ['log'], 'file'),
    fields(inputFiles?.map(fileKey), ['input'], 'file'),
    fields(outputs.map(fileKey), ['output'], 'file'),
  ],
  observation: ({ basis, execution, outputs, sources, inputs }) => {
    if (basis === 'declared') return [fields(sources, ['source'], 'material')];
    if (basis === 'derived') return [fields(inputs, ['basis'], 'observation')];
    return [fields(execution, ['evidence'], 'execution'), fields(outputs, ['output'], 'file')];
  },
  assessment: ({ subject, method, evidence, criteria = [] }) => [
    fields(subject, ['subject'], 'card'),
    fields(evidence, evidenceRoles[method], method === 'empirical' ? 'observation' : undefined),
    ...criteria.map(({ task }) => fields(task, ['criteria'], 'task')),
  ],
};

const evidenceRoles = {
  empirical: ['evidence'],
  proof: ['proof'],
  argument: ['source', 'basis', 'proof'],
};

function fields(
  keys: string | readonly string[] | undefined,
  roles: readonly string[],
  target?: FieldKey['target'],
): FieldKey[] {
  return [keys ?? []].flat().map((key) => ({ key, roles, target }));
}

const fileKey = ({ file }: PathFile) => file;
