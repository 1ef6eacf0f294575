import { failure } from '#base/failure';
import { json } from '#yarex4/format';
import { parseJson } from '#yarex4/strict-json';

/** Asserts that a value is stored and read back as it is: JSON would drop or change the rest. */
export function assertPlainJson(root: unknown): void {
  const around: object[] = [];
  let wellFormed = true;
  visit(root);
  if (!wellFormed) parseJson(new TextEncoder().encode(json(root))); // fails, and says where

  function visit(value: unknown): void {
    if (around.length > 128) throw failure('L_RESOURCE_LIMIT', 'JSON 嵌套超过本实现的限制。');
    if (typeof value === 'string') {
      wellFormed &&= value.isWellFormed();
    } else if (typeof value === 'number') {
      if (!Number.isFinite(value)) throw failure('E_JSON', '数值必须有限。');
    } else if (typeof value === 'object' && value !== null) {
      visitMembers(value);
    } else if (typeof value !== 'boolean' && value !== null) {
      throw failure('E_JSON', '包含不可保存的 JSON 值。');
    }
  }

  function visitMembers(value: object): void {
    if (around.includes(value)) throw failure('E_JSON', 'JSON 不得含循环对象。');
    around.push(value);
    if (Array.isArray(value)) {
      for (const item of value) visit(item); // a hole is visited as a missing value
    } else {
      if (!isPlainObject(value)) throw failure('E_JSON', '需要普通 JSON 对象。');
      for (const [name, member] of Object.entries(value)) {
        wellFormed &&= name.isWellFormed();
        visit(member);
      }
    }
    around.pop();
  }
}

function isPlainObject(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
