import { failure } from '#base/failure';
import { createKeyedQueue } from '#base/keyed-queue';
import { createJsonFiles, type JsonMap } from './json-files.ts';
import { credentialsPath, type Environment } from './user-paths.ts';

/** The keychain of the operating system; the desktop reaches it. */
export interface CredentialProtectionProvider {
  /** False while the keychain is locked, too. */
  available(): Promise<boolean>;
  encrypt(secret: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface ProtectedCredential {
  readonly format: typeof protectedFormat;
  /** In Base64. */
  readonly data: string;
}

const protectedFormat = 'sylvent.os-protected/1';
const files = createJsonFiles({
  what: '本机凭据文件',
  unreadable: () => '本机凭据文件无法读取',
});
/** The last one saved under a name counts, however long the keychain takes for those before it. */
const inOrder = createKeyedQueue();
/** What is kept while there is no keychain. */
const sessionSecrets = new Map<string, string>();
let protection: CredentialProtectionProvider | null = null;

/** Every secret of this computer by its name. Whoever owns a name knows what it holds. */
export function readCredentials(environment?: Environment): Promise<JsonMap> {
  return files.read(credentialsPath(environment));
}

/** Null removes the entry. */
export function saveCredential(
  environment: Environment,
  name: string,
  value: string | ProtectedCredential | null,
): Promise<void> {
  return inOrder(entryKey(environment, name), () => replace(environment, { name, value }));
}

export async function changeCredentials(
  environment: Environment,
  change: (credentials: JsonMap) => JsonMap,
): Promise<void> {
  await files.change(credentialsPath(environment), change);
}

export function configureCredentialProtection(provider: CredentialProtectionProvider): void {
  protection = provider;
}

export async function credentialProtectionAvailable(): Promise<boolean> {
  return (await protection?.available()) ?? false;
}

/** `session`: without a keychain, secrets last until the program ends. */
export async function credentialProtectionStatus(): Promise<'system' | 'unavailable' | 'session'> {
  if (!protection) return 'session';
  return (await credentialProtectionAvailable()) ? 'system' : 'unavailable';
}

/** Keeps a secret out of the plain text of the file; null removes it. */
export async function saveProtectedCredential(
  environment: Environment,
  name: string,
  secret: string | null,
): Promise<void> {
  if (secret !== null && !isSecret(secret)) throw failure('E_INPUT', '凭据内容无效。');
  const key = entryKey(environment, name);
  await inOrder(key, async () => {
    const value = secret === null ? null : await protect(secret);
    await replace(environment, { name, value });
    if (secret === null || value) sessionSecrets.delete(key);
    else sessionSecrets.set(key, secret);
  });
}

export async function readProtectedCredential(
  environment: Environment,
  name: string,
): Promise<string | null> {
  const secret = sessionSecrets.get(entryKey(environment, name));
  if (secret) return secret;
  const stored = (await readCredentials(environment))[name];
  if (!stored) return null;
  if (typeof stored !== 'string') return decrypt(stored);
  await protectPlain(environment, { name, plain: stored }).catch(() => {}); // the next use tries again
  return stored;
}

/** Older versions wrote plain text. Whatever was saved meanwhile stays. */
async function protectPlain(
  environment: Environment,
  { name, plain }: { name: string; plain: string },
): Promise<void> {
  const value = await protect(plain);
  if (!value) return;
  await changeCredentials(environment, (credentials) =>
    credentials[name] === plain ? { ...credentials, [name]: value } : credentials,
  );
}

/** Null without a keychain. */
async function protect(secret: string): Promise<ProtectedCredential | null> {
  if (!protection) return null;
  if (!(await protection.available())) {
    throw failure('E_STATE', '系统凭据存储暂时不可用，请解锁后重试。');
  }
  const data = Buffer.from(await protection.encrypt(secret)).toString('base64');
  return { format: protectedFormat, data };
}

async function decrypt(stored: unknown): Promise<string> {
  const { format, data } = Object(stored);
  if (format !== protectedFormat || typeof data !== 'string') {
    throw failure('E_STATE', '保存的 SSH 凭据格式无效，请重新登录。');
  }
  if (!protection || !(await protection.available())) {
    throw failure('E_STATE', '无法解锁保存的 SSH 凭据，请在桌面应用中重试或重新输入。');
  }
  try {
    return await protection.decrypt(Buffer.from(data, 'base64'));
  } catch (cause) {
    throw failure('E_STATE', '无法解锁保存的 SSH 凭据，请重新输入。', { cause });
  }
}

function replace(
  environment: Environment,
  { name, value }: { name: string; value: string | ProtectedCredential | null },
): Promise<void> {
  return changeCredentials(environment, (credentials) => {
    const { [name]: _, ...others } = credentials;
    return value === null ? others : { ...others, [name]: value };
  });
}

function isSecret(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 500;
}

function entryKey(environment: Environment, name: string): string {
  return `${credentialsPath(environment)}\0${name}`;
}
