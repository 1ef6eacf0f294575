const frozen = new WeakSet<object>();

/** Makes a parsed document unchangeable down to its last member, so that readers can share it. */
export function freezeDeep<T>(value: T): T {
  if (typeof value !== 'object' || value === null || frozen.has(value)) return value;
  freezeTree(value);
  frozen.add(value);
  return value;
}

function freezeTree(value: object): void {
  for (const member of Object.values(value)) {
    if (typeof member === 'object' && member !== null) freezeTree(member);
  }
  Object.freeze(value);
}

/** Whether `freezeDeep` froze this very value: it can never have changed since. */
export function isFrozenDeep(value: object): boolean {
  return frozen.has(value);
}
