import { failure } from '#base/failure';
import { changeCredentials, readCredentials } from '#config/credentials';
import type { Environment } from '#config/user-paths';
import { serviceKey } from '#rules/models/api-services';

interface KeyName {
  /** Of the service. */
  readonly id: string;
  readonly keyId?: string | null;
}

/** The named key where there is one, else the service's default key. */
export async function serviceKeyOf(
  environment: Environment,
  { id, keyId }: KeyName,
): Promise<string | null> {
  const credentials = await readCredentials(environment);
  const key = credentials[serviceKey(id, keyId)] ?? credentials[serviceKey(id)];
  return typeof key === 'string' ? key : null;
}

interface NewKey extends KeyName {
  /** Null removes it. */
  readonly key: string | null;
  /** Whether a named key becomes the service's default key as well. */
  readonly isDefault?: boolean;
}

export async function saveServiceKey(
  environment: Environment,
  { id, key, keyId, isDefault = true }: NewKey,
): Promise<void> {
  const value = key?.trim();
  if (value !== undefined) assertKey(value);
  await changeCredentials(environment, (credentials) => ({
    ...credentials,
    [serviceKey(id, keyId)]: value,
    ...(isDefault && { [serviceKey(id)]: value }),
  }));
}

/** Keys are sent in a header, which takes no others. People paste invisible characters with them. */
export function assertKey(
  key: string,
  message = 'API 密钥格式不对：不能为空，也不能含空白。',
): void {
  if (!/^[!-~]{1,1024}$/.test(key)) throw failure('E_INPUT', message);
}

/** All that anybody outside the host sees of a key. */
export function keyHint(key: string | null | undefined): string | null {
  return key ? `…${key.slice(-4)}` : null;
}
