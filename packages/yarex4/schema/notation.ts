/** A few short forms for the parts of a JSON Schema. */
export type Schema = { readonly [keyword: string]: unknown };
/** A schema, or the name of the definition that holds it. */
export type Shape = Schema | string;
export type Fields = { readonly [name: string]: Shape };
export type Definitions = { readonly [name: string]: Schema };

export const flag: Schema = { type: 'boolean' };
export const anyObject: Schema = { type: 'object' };

/** An object with all required fields, perhaps the optional ones, and any others. */
export function object(required: Fields, optional: Fields = {}, rules: Schema[] = []): Schema {
  const fields = Object.entries({ ...required, ...optional });
  return {
    type: 'object',
    required: Object.keys(required),
    properties: Object.fromEntries(fields.map(([name, field]) => [name, shape(field)])),
    ...(rules.length > 0 && { allOf: rules }),
  };
}

/** An object whose fields have these values must fit the rule, too. */
export function when(fields: Fields, rule: Schema): Schema {
  // biome-ignore lint/suspicious/noThenProperty: the schema is never awaited
  return { if: object(fields), then: rule };
}

export function has(...names: string[]): Schema {
  return { required: names };
}

export function not(unwanted: Schema): Schema {
  return { not: unwanted };
}

export function choice(...words: string[]): Schema {
  return { enum: words };
}

export function either(...shapes: Shape[]): Schema {
  return { anyOf: shapes.map(shape) };
}

export function list(items: Shape, minItems = 0): Schema {
  return { type: 'array', items: shape(items), minItems };
}

/** A list that holds no text twice: the validator hashes the items once it knows their type. */
export function distinct(items: string, minItems = 0): Schema {
  return { ...list({ type: 'string', ...shape(items) }, minItems), uniqueItems: true };
}

export function shape(shape: Shape): Schema {
  return typeof shape === 'string' ? { $ref: `#/$defs/${shape}` } : shape;
}
