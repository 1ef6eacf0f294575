/** How hard a model is to think; the empty text leaves it to the model. */
export function isValidEffortId(value: unknown): value is string {
  return value === '' || (typeof value === 'string' && effortPattern.test(value));
}

const effortPattern = /^[a-z0-9][a-z0-9_-]{0,31}$/i;
