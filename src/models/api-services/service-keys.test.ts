/*
 * Follows the default key and the named keys of one service through saving, reading and removal,
 * and checks which texts are refused as keys.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { saveServiceKey, serviceKeyOf } from './service-keys.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

/**
 * Leaving out isDefault means true, so a named key is then written to the default entry too.
 */
const save = (key: string | null, options: { keyId?: string; isDefault?: boolean } = {}) =>
  saveServiceKey(home.environment, { id: 'mine', key, ...options });
const read = (keyId?: string) => serviceKeyOf(home.environment, { id: 'mine', keyId });

test('a service has a default key and named ones', async () => {
  await save(' one ', { keyId: 'home' });
  await save('two', { keyId: 'work', isDefault: false });
  expect([await read(), await read('home'), await read('work')]).toEqual(['one', 'one', 'two']);
  // This removes the name alone; reading "home" afterwards falls back to the default, which still
  // holds "one".
  await save(null, { keyId: 'home', isDefault: false });
  expect([await read(), await read('home')]).toEqual(['one', 'one']);
  // As the default this time, so the default entry goes too, and no fallback is left for "work".
  await save(null, { keyId: 'work' });
  expect([await read(), await read('work')]).toEqual([null, null]);
});

// Trimming doesn't take off a zero-width space, so the check has to refuse it. The last one is a
// single character over the limit of 1024.
test.each(['', '  ', 'a b', 'a\nb', 'a\u200b', 'x'.repeat(1025)])('%j is no key', async (key) => {
  await expect(save(key)).rejects.toThrow('API 密钥格式不对：不能为空，也不能含空白。');
});
