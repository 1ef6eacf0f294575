/** Of a model or of a whole model reference. */
export function isModelName(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._:/@+[\]-]{0,127}$/i.test(value);
}
