/*
 * Maps names to schemas for single values: texts bound to a pattern, integers within a range, and
 * lists. Other definitions reach an entry by its name, which `shape` turns into a `$ref`, so
 * renaming one here breaks those references.
 */
import {
  closedFolderPattern,
  conversationIdPattern,
  digestPattern,
  relativePathPattern,
  revisionPattern,
  turnIdPattern,
  uuid,
} from '#yarex4/format';
import { type Definitions, list, shape } from './notation.ts';

/**
 * Only `source` is taken over: flags are lost, which is why `httpUrl` spells out both cases of its
 * letters.
 */
const text = (pattern: RegExp) => ({ type: 'string', pattern: pattern.source });
/**
 * Beyond the maximum, 2^53 - 1, a double can no longer tell neighbouring integers apart.
 */
const integer = (minimum: number) => ({
  type: 'integer',
  minimum,
  maximum: Number.MAX_SAFE_INTEGER,
});

/** What single fields hold. */
export const values: Definitions = {
  text: { type: 'string' },
  nonEmptyText: { type: 'string', minLength: 1 },
  textList: list('nonEmptyText'),

  uuid: text(uuid),
  conversationId: text(conversationIdPattern),
  turnId: text(turnIdPattern),
  digest: text(digestPattern),
  revision: text(revisionPattern),
  // Parts joined by dots, each begun by a letter; a repeated group would exhaust the stack.
  namespace: text(/^(?!.*\.(?![a-z]))[a-z][a-z0-9-]*\.[a-z0-9.-]+$/),
  extensions: { type: 'object', propertyNames: shape('namespace') },

  key: text(/^[a-z][a-z0-9-]{0,63}$/),
  keyList: list('key'),
  nonEmptyKeyList: list('key', 1),

  relativePath: text(relativePathPattern),
  workspacePath: { ...shape('relativePath'), not: text(closedFolderPattern) },
  httpUrl: { ...text(/^[Hh][Tt][Tt][Pp][Ss]?:\/\//), format: 'uri' },

  safeInteger: integer(Number.MIN_SAFE_INTEGER),
  nonNegativeInteger: integer(0),
  positiveInteger: integer(1),
  decimal: text(/^-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?$/),
  timestamp: {
    ...text(/^\d{4}-\d\d-\d\d[Tt]\d\d:\d\d:\d\d(?:\.\d+)?(?:[Zz]|[+-]\d\d:\d\d)$/),
    format: 'date-time',
  },
};
