import { Ajv2020, type ErrorObject, type ValidateFunction } from 'ajv/dist/2020.js';
import { failure } from '#base/failure';
import {
  isCanvasFormat,
  isConversationFormat,
  isRecordFormat,
  isRepositoryFormat,
  isTurnFormat,
  json,
} from './format.ts';
import { isFrozenDeep } from './freeze.ts';
import { isDateTime } from './schema/date-time.ts';
import { assertPlainJson } from './schema/plain-json.ts';
import { schema } from './schema.ts';

const accepted = new WeakSet<object>();

/** Asserts that a document can be stored as it is and has the structure that its format asks. */
export function validateFormat<T>(document: T): T {
  if (accepted.has(document as object)) return document;
  assertPlainJson(document);
  const errors = findErrors(document);
  if (errors) throw failure('E_FIELD', 'YAREX 字段不合法。', { errors });
  if (isFrozenDeep(document as object)) accepted.add(document as object);
  return document;
}

/**
 * Collecting every error takes time that grows with the square of their number: the hundred
 * thousand of a damaged file would hold up everything, so a large document only gets the first.
 */
function findErrors(document: unknown): ErrorObject[] | undefined {
  const first = findFirstError(document);
  const errors = first && json(document).length <= 20_000 ? findAllErrors(document) : first;
  return errors?.filter(({ keyword }) => keyword !== 'oneOf');
}

const findFirstError = createValidator({ allErrors: false });
const findAllErrors = createValidator({ allErrors: true });

/** Compiles the schema on first use, which takes a while: not every start reads documents. */
function createValidator(options: { allErrors: boolean }) {
  let ajv: Ajv2020 | undefined;
  return (document: unknown): ErrorObject[] | null | undefined => {
    ajv ??= new Ajv2020({
      ...options,
      strict: false,
      meta: false,
      validateSchema: false,
      // Less code to generate: ready a quarter sooner, and checks are no slower for it.
      inlineRefs: false,
      code: { optimize: false },
      formats: { 'date-time': isDateTime, uri: (text) => URL.canParse(text) },
    }).addSchema(schema, 'yarex');
    const validate = ajv.getSchema(`yarex${definitionOf(document)}`) as ValidateFunction;
    return validate(document) ? null : validate.errors;
  };
}

const definitions = [
  ['#/$defs/manifest', isRepositoryFormat],
  ['#/$defs/record', isRecordFormat],
  ['#/$defs/canvas', isCanvasFormat],
  ['#/$defs/conversation', isConversationFormat],
  ['#/$defs/turn', isTurnFormat],
] as const;

/** Where the schema describes documents of this format; the whole schema refuses all others. */
function definitionOf(document: unknown): string {
  const { format } = Object(document) as { format: string };
  return definitions.find(([, fits]) => fits(format))?.[0] ?? '';
}
