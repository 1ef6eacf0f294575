/*
 * Builds one JSON Schema, of which a document must fit exactly one of five shapes. Strings in
 * place of a schema name entries under `$defs`, where the definitions spread in from the schema
 * folder join those written here; a name used twice would silently replace the earlier entry. A
 * record's body is first taken as any object, then one condition for each standard type demands
 * the definition called after it, so type `card` leads to `cardBody`. A new standard type
 * therefore needs a body definition of that name, while a namespaced type keeps a free body.
 */
import { canvasFormats, recordFormats, repositoryFormats, standardTypes } from './format.ts';
import { bodies } from './schema/bodies.ts';
import {
  anyObject,
  choice,
  distinct,
  either,
  flag,
  list,
  object,
  shape,
  when,
} from './schema/notation.ts';
import { references } from './schema/references.ts';
import { values } from './schema/values.ts';

/**
 * For coordinates, which may be negative or fractional. `dependentRequired` ties them together: an
 * object with `x` but no `y` is refused, one with neither passes.
 */
const number = { type: 'number' };
/**
 * The bound is exclusive: a width of 0 is refused, 0.5 passes. Width and height are not tied to
 * each other as `x` and `y` are.
 */
const aboveZero = { type: 'number', exclusiveMinimum: 0 };
/**
 * JSON Schema tells a field that is null from one that is left out, so `deletedAt` and `response`
 * have to allow null expressly.
 */
const nothing = { type: 'null' };

/** The structure of the record's five kinds of documents, each looked at alone. */
export const schema = {
  $schema: 'https://json-schema.org/draft/2020-12/schema',
  title: 'YAREX 4.1',
  oneOf: ['manifest', 'record', 'canvas', 'conversation', 'turn'].map(shape),
  $defs: {
    manifest: object(
      { format: choice(...repositoryFormats), id: 'uuid', name: 'nonEmptyText' },
      {
        description: 'text',
        defaultCanvas: 'uuid',
        repositories: list('repositoryHint'),
        forkedFrom: 'forkedFrom',
        extensions: 'extensions',
      },
    ),
    repositoryHint: object({ id: 'uuid', urls: 'textList' }),
    forkedFrom: object({ repository: 'uuid', revision: 'revision' }, { urls: 'textList' }),

    record: object(
      {
        format: choice(...recordFormats),
        id: 'uuid',
        type: either(choice(...standardTypes), 'namespace'),
        refs: list('reference'),
        body: anyObject,
      },
      { attribution: list('attribution'), createdAt: 'timestamp', extensions: 'extensions' },
      standardTypes.map((type) => when({ type: choice(type) }, object({ body: `${type}Body` }))),
    ),
    ...bodies,

    canvas: object(
      {
        format: choice(...canvasFormats),
        id: 'uuid',
        title: 'text',
        objects: list('canvasObject'),
      },
      { relations: distinct('uuid'), extensions: 'extensions' },
    ),
    canvasObject: {
      ...object(
        { id: 'uuid' },
        {
          x: number,
          y: number,
          width: aboveZero,
          height: aboveZero,
          zIndex: 'safeInteger',
          extensions: 'extensions',
        },
      ),
      dependentRequired: { x: ['y'], y: ['x'] },
    },

    conversation: object(
      { format: choice('yarex.conversation/4.1'), id: 'conversationId', createdAt: 'timestamp' },
      {
        updatedAt: 'timestamp',
        title: 'text',
        customTitle: flag,
        autoTitle: 'text',
        cardId: 'uuid',
        pinned: flag,
        deletedAt: either('timestamp', nothing),
        fork: object({ from: 'conversationId' }, { beforeTime: 'timestamp' }),
        imported: anyObject,
        paperWorks: list(anyObject),
        refs: list('reference'),
        attribution: list('attribution'),
        extensions: 'extensions',
      },
    ),

    turn: object(
      {
        format: choice('yarex.turn/4.1'),
        id: 'turnId',
        conversation: 'conversationId',
        createdAt: 'timestamp',
        request: object(
          { role: choice('user', 'host', 'agent'), text: 'text' },
          { author: 'actor' },
        ),
      },
      {
        response: either(
          nothing,
          object(
            { status: choice('completed', 'failed', 'cancelled', 'interrupted') },
            { author: 'actor' },
          ),
        ),
        refs: list('reference'),
        extensions: 'extensions',
      },
    ),

    ...references,
    ...values,
  },
};
