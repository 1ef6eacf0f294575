import { isObject } from '#base/is-object';
import { isModelName } from './model-names.ts';

/** Responses, or Chat Completions, which is translated on the way. */
export type ApiWire = 'responses' | 'chat';

/** A service that the user added, as the setting `connection.services` lists it. */
export interface ApiService {
  readonly id: string;
  readonly name: string;
  readonly baseUrl: string;
  readonly wire: ApiWire;
  /** Whether it offers the agent's own web search. */
  readonly search: boolean;
  /** The first is the default. */
  readonly models: readonly string[];
  readonly disabledModels?: readonly string[];
  readonly keys?: readonly NamedKey[];
  readonly defaultKey?: string | null;
}

/** What a user calls a key; the key itself lies with the credentials. */
export interface NamedKey {
  readonly id: string;
  readonly name: string;
  readonly revision?: number;
}

/** An outside coding agent, as the setting `connection.cliAgents` has it under its driver's id. */
export interface CliAgentSetting {
  readonly enabled: boolean;
  readonly customPath?: string;
}

/** Where the credentials hold a key; without `keyId` the service's default key. */
export function serviceKey(id: string, keyId?: string | null): string {
  return keyId ? `service:${id}:${keyId}` : `service:${id}`;
}

export const maxServices = 50;
/** Of each kind, chosen and disabled. */
export const maxModels = 200;

/** A list is right as a whole or not at all. */
export function validServices(value: unknown): value is readonly ApiService[] {
  return isDistinctList(value, { of: isService, limit: maxServices, by: idOf });
}

export function validCliAgents(value: unknown): value is Readonly<Record<string, CliAgentSetting>> {
  if (!isObject(value)) return false;
  const entries = Object.entries(value);
  return entries.length <= 50 && entries.every(([id, agent]) => isDriverId(id) && isAgent(agent));
}

export function isDriverId(value: string): boolean {
  return /^[a-z][a-z0-9-]{0,31}$/.test(value);
}

/** The id of a service that a user adds: never that of the ChatGPT subscription. */
export function isServiceId(value: unknown): value is string {
  return isKeyId(value) && value !== 'chatgpt';
}

export function isHttpAddress(value: unknown): value is string {
  const protocol = typeof value === 'string' && URL.parse(value)?.protocol;
  return protocol === 'http:' || protocol === 'https:';
}

function isService(value: unknown): boolean {
  const { id, name, baseUrl, wire, search, models, disabledModels, keys, defaultKey } =
    Object(value);
  return (
    isServiceId(id) &&
    isName(name) &&
    isHttpAddress(baseUrl) &&
    (wire === 'responses' || wire === 'chat') &&
    typeof search === 'boolean' &&
    isModelList(models) &&
    (disabledModels === undefined || isModelList(disabledModels)) &&
    (keys === undefined || isDistinctList(keys, { of: isNamedKey, limit: 50, by: idOf })) &&
    (defaultKey === undefined || defaultKey === null || isKeyId(defaultKey))
  );
}

function isNamedKey(value: unknown): boolean {
  const { id, name, revision } = Object(value);
  const isRevision = revision === undefined || (Number.isInteger(revision) && revision >= 0);
  return isKeyId(id) && isName(name) && isRevision;
}

function isAgent(value: unknown): boolean {
  const { enabled, customPath } = Object(value);
  return typeof enabled === 'boolean' && (customPath === undefined || isPath(customPath));
}

function isKeyId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,39}$/.test(value);
}

function isName(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '' && value.length <= 60;
}

function isModelList(value: unknown): boolean {
  return isDistinctList(value, { of: isModelName, limit: maxModels });
}

function isPath(value: unknown): boolean {
  return typeof value === 'string' && value.length <= 500 && !/[\0\r\n]/.test(value);
}

interface ListRule {
  readonly of: (item: unknown) => boolean;
  readonly limit: number;
  /** What tells the elements apart; without it they do so themselves. */
  readonly by?: (item: unknown) => unknown;
}

function isDistinctList(value: unknown, { of, limit, by = (item) => item }: ListRule): boolean {
  return (
    Array.isArray(value) &&
    value.length <= limit &&
    value.every((item) => of(item)) &&
    new Set(value.map((item) => by(item))).size === value.length
  );
}

function idOf(item: unknown): unknown {
  return (item as { id: unknown }).id;
}
