/*
 * Turns settings that hold one service into settings that hold a list of them. For a user, the old
 * fields are split from the connection group, at most one service is built from them and appended
 * to the list, and the key is filed under that service's id. For a project there is no key or
 * address to move, so only the model groups are rewritten. Both paths share the helpers below,
 * which build new objects and leave their input as it was.
 */
import {
  type ApiService,
  isHttpAddress,
  maxServices,
  serviceKey,
  validServices,
} from './api-services.ts';
import { isModelName } from './model-names.ts';
import { officialBase, providerFor } from './model-providers.ts';
import { modelRef } from './model-refs.ts';
import { serviceFor } from './new-service.ts';

type Values = Readonly<Record<string, unknown>>;

/**
 * Settings once knew a single service, whose key was the credential `openai`. Gives both files as
 * they are written today, or null when there is nothing to change.
 */
export function migrateUser(
  raw: Values,
  credentials: Values,
): { raw: Values; credentials: Values } | null {
  const { openai: key, ...otherCredentials } = credentials;
  const { mode, baseUrl, wire, ...connection } = groupOf(raw, 'connection');
  const apiModels = modelGroups.map((name) => groupOf(raw, name).apiModel);
  // A field that is present but empty still counts, so leftovers are cleared away even when they
  // yield no service.
  if ([key, mode, baseUrl, wire, ...apiModels].every((value) => value === undefined)) return null;

  const services = validServices(connection.services) ? connection.services : [];
  // Both groups may name the same model: two times `gpt-5` gives one entry.
  const models = [...new Set(apiModels.filter(isModelName))];
  // A mode or a wire alone says nothing worth a service; those fields are then merely dropped.
  const wasUsed = Boolean(key || baseUrl || models.length > 0);
  if (wasUsed && services.length === maxServices) return null; // nothing is lost until there is room
  const service = wasUsed ? createService({ baseUrl, wire, models }, services) : undefined;
  const newServices = service ? [...services, service] : services;
  return {
    raw: withGroups(raw, {
      connection: { ...connection, ...(newServices.length > 0 && { services: newServices }) },
      ...replaceApiModels(raw, ({ apiModel, model }) =>
        mode === 'api' ? refOf(service, apiModel) : model,
      ),
    }),
    credentials:
      service && key ? { ...otherCredentials, [serviceKey(service.id)]: key } : otherCredentials,
  };
}

/** The same for the settings of a project, which named no more than a model of that service. */
export function migrateProject(raw: Values, services: readonly ApiService[]): Values | null {
  if (modelGroups.every((name) => groupOf(raw, name).apiModel === undefined)) return null;
  const groups = replaceApiModels(
    raw,
    ({ apiModel, model }) => refOf(services[0], apiModel) ?? model,
  );
  return withGroups(raw, groups);
}

const modelGroups = ['agent', 'experiment'];

function createService(
  { baseUrl, wire, models }: { baseUrl: unknown; wire: unknown; models: readonly string[] },
  services: readonly ApiService[],
): ApiService {
  // A key stored without a usable address belongs to the official one.
  const address = isHttpAddress(baseUrl) ? baseUrl : officialBase;
  // The order matters: `serviceFor` returns an empty model list, which `models` must replace.
  const service = { ...serviceFor(address, services), models };
  // A known provider's own wire wins over the stored one.
  return wire === 'chat' && !providerFor(address) ? { ...service, wire } : service;
}

function refOf(service: ApiService | undefined, apiModel: unknown): string | undefined {
  return service && isModelName(apiModel) ? modelRef(service.id, apiModel) : undefined;
}

function replaceApiModels(
  raw: Values,
  modelOf: (group: Values) => unknown,
): Record<string, Values> {
  const entries = modelGroups.map((name) => {
    const { apiModel, model, ...others } = groupOf(raw, name);
    const next = modelOf({ apiModel, model });
    // An undefined result removes `model` from the group instead of storing undefined.
    return [name, next === undefined ? others : { ...others, model: next }];
  });
  return Object.fromEntries(entries);
}

/** A group left empty goes. */
function withGroups(raw: Values, groups: Record<string, Values>): Values {
  const next: Record<string, unknown> = { ...raw, ...groups };
  // `replaceApiModels` returns an entry even for a group that `raw` lacks, so without this step
  // empty groups would appear.
  for (const [name, group] of Object.entries(groups)) {
    if (Object.keys(group).length === 0) delete next[name];
  }
  return next;
}

function groupOf(raw: Values, name: string): Values {
  const group = raw[name];
  return typeof group === 'object' && group !== null ? (group as Values) : {};
}
