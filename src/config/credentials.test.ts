/*
 * Exercises the credential store on a real file in a temporary home, first without a keychain and
 * then with a fake one. Each test has its own home, and the helpers hand its environment to the
 * store. The provider and the secrets of a session are state of the module instead, so they
 * outlive a single test. The fake keychain merely reverses bytes, which keeps stored data
 * predictable, and isOpen locks it in the middle of a test.
 */
import { stat } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  configureCredentialProtection,
  credentialProtectionStatus,
  readCredentials,
  readProtectedCredential,
  saveCredential,
  saveProtectedCredential,
} from './credentials.ts';
import { Home } from './fixture.ts';

const file = '.sylvent/credentials.json';

let home: Home;
beforeEach(async () => {
  home = await Home.create();
});
afterEach(() => home.remove());

const save = (name: string, value: string | null) => saveCredential(home.environment, name, value);
const protect = (name: string, secret: string | null) =>
  saveProtectedCredential(home.environment, name, secret);
const reveal = (name: string) => readProtectedCredential(home.environment, name);

describe('credentials', () => {
  test('all that are saved at once are kept, whatever their names, in a private file', async () => {
    // With no file yet the map is empty and has no prototype, so even this name finds nothing
    // inherited.
    expect((await readCredentials(home.environment)).constructor).toBeUndefined();
    await save('openai', 'old');
    expect(await home.read(file)).toBe('{\n  "openai": "old"\n}');
    // Saves under one name run in the order of the calls, so 2 replaces 1. Different names overlap
    // and take turns only at the file, where each change starts from what the one before stored.
    await Promise.all([
      save('openai', null),
      save('service:a', '1'),
      save('service:a', '2'),
      save('__proto__', '3'),
    ]);
    expect((await stat(home.path(file))).mode & 0o777).toBe(0o600);
    expect(Object.entries(await readCredentials(home.environment)).sort()).toEqual([
      ['__proto__', '3'],
      ['service:a', '2'],
    ]);
  });

  test('a damaged file is left alone, and the message shows none of it', async () => {
    await home.write(file, '{"autodl": secret}');
    const message = '本机凭据文件无法读取：内容不是有效的 JSON 对象。';
    await expect(readCredentials(home.environment)).rejects.toThrow(message);
    // Saving reads the file first, so it stops before anything is written over.
    await expect(save('a', 'b')).rejects.toThrow(message);
    expect(await home.read(file)).toBe('{"autodl": secret}');
  });
});

// Comes first: a keychain once there stays for as long as the program runs.
describe('protected credentials without a keychain', () => {
  test('last as long as the program, and what an older one stored is gone', async () => {
    await save('ssh:me@host:22', 'stored');
    expect(await reveal('ssh:me@host:22')).toBe('stored');
    await protect('ssh:me@host:22', 'typed');
    expect(await reveal('ssh:me@host:22')).toBe('typed');
    // The typed secret is held in memory, and saving it took the stored entry out of the file.
    expect(await readCredentials(home.environment)).toEqual({});
    expect(await credentialProtectionStatus()).toBe('session');
    await protect('ssh:me@host:22', null);
    expect(await reveal('ssh:me@host:22')).toBeNull();
  });
});

describe('protected credentials with a keychain', () => {
  let isOpen: boolean;
  beforeEach(() => {
    isOpen = true;
    configureCredentialProtection({
      available: async () => isOpen,
      encrypt: async (secret) => Buffer.from(secret).reverse(),
      decrypt: async (bytes) => {
        if (bytes.length === 0) throw new Error('cannot decrypt');
        return Buffer.from(bytes).reverse().toString();
      },
    });
  });

  test('are written encrypted, and the last one saved counts', async () => {
    await Promise.all([protect('a', 'first'), protect('a', 'x'.repeat(500)), protect('a', 'abc')]);
    // abc reversed is cba, which is Y2Jh in Base64. The 500 letters saved before it are the
    // longest secret allowed.
    expect(await readCredentials(home.environment)).toEqual({
      a: { format: 'sylvent.os-protected/1', data: 'Y2Jh' },
    });
    expect(await reveal('a')).toBe('abc');
    expect(await reveal('constructor')).toBeNull();
    await protect('a', null);
    expect(await reveal('a')).toBeNull();
  });

  test('cannot be read or saved while it is locked', async () => {
    await protect('a', 'abc');
    await save('plain', 'text');
    isOpen = false;
    expect(await credentialProtectionStatus()).toBe('unavailable');
    await expect(reveal('a')).rejects.toThrow('请在桌面应用中重试或重新输入。');
    // The keychain is asked before the file is changed, so the old secret survives and is readable
    // again below.
    await expect(protect('a', 'new')).rejects.toThrow('请解锁后重试。');
    // Plain text is still returned: the attempt to encrypt it fails, and that failure is
    // swallowed.
    expect(await reveal('plain')).toBe('text');
    expect(await readCredentials(home.environment)).toHaveProperty('plain', 'text');
    isOpen = true;
    expect(await reveal('a')).toBe('abc');
  });

  test('are encrypted when they are used, if an older version wrote them as plain text', async () => {
    await save('a', 'abc');
    await save('b', 'other');
    expect(await reveal('a')).toBe('abc');
    // Only the name that was read is encrypted; b stays plain until it is read itself.
    expect(await readCredentials(home.environment)).toEqual({
      a: { format: 'sylvent.os-protected/1', data: 'Y2Jh' },
      b: 'other',
    });
  });

  test.each([
    ['another format', { format: 'other', data: 'Y2Jh' }, '格式无效，请重新登录。'],
    ['no data', { format: 'sylvent.os-protected/1' }, '格式无效，请重新登录。'],
    ['data of another keychain', { format: 'sylvent.os-protected/1', data: '' }, '请重新输入。'],
  ])('with %s are not shown', async (_, a, message) => {
    await home.write(file, { a });
    await expect(reveal('a')).rejects.toThrow(message);
  });

  test.each([[''], ['x'.repeat(501)], [5 as never]])('cannot be %j', async (secret) => {
    await expect(protect('a', secret)).rejects.toThrow('凭据内容无效。');
  });
});
