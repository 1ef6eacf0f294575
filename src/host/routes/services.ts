/*
 * Adds and removes the API services of a user, stores their keys and lists their models. The
 * services stand in the user's settings and the keys among the credentials, so removing a service
 * touches both. Changes to the list go through changeServices as functions of the current list,
 * which keeps simultaneous requests from overwriting each other. Keys go out as hints only.
 */
import type { AddedService, KeyHint, ServiceKeyChange, ServiceModels } from '#api/services';
import { failure, messageOf } from '#base/failure';
import { changeCredentials } from '#config/credentials';
import { changeSetting, loadSettings } from '#config/settings';
import type { Environment } from '#config/user-paths';
import { get, post } from '#host/router';
import { textsOf } from '#host/texts-of';
import { keyHint, saveServiceKey, serviceKeyOf } from '#models/api-services/service-keys';
import { serviceModels } from '#models/api-services/service-models';
import { type ApiService, serviceKey } from '#rules/models/api-services';
import { serviceFor } from '#rules/models/new-service';

/** The API services that the user adds. */
export const serviceRoutes = [
  post('/api/services/key', async (call): Promise<KeyHint> => {
    const { environment } = call.studio;
    const body = (await call.json()) as Partial<ServiceKeyChange>;
    const { keyId, defaultKey } = textsOf(body);
    // An unknown service fails here with 404, before a key is saved for it.
    const { id } = await findService(environment, body.id);
    // A request that names nothing but a default key has no secret to save and skips this. With
    // neither field it goes in with an empty key, which is refused.
    if (body.key !== undefined || !defaultKey) {
      const key = body.key === null ? null : String(body.key ?? '');
      // A named default decides alone: with keyId "mine" and defaultKey "hers" the new secret is
      // not the default. Without one, the key becomes the default unless isDefault is false.
      const isDefault = defaultKey ? keyId === defaultKey : body.isDefault !== false;
      await saveServiceKey(environment, { id, keyId, key, isDefault });
    }
    if (!defaultKey) return { key: keyHint(await serviceKeyOf(environment, { id, keyId })) };
    // Read after the saving above, so a secret that was just changed is the one that becomes the
    // default.
    const key = await serviceKeyOf(environment, { id, keyId: defaultKey });
    // Saving without keyId stores a copy as the default of the service. A default that was just
    // removed gives no key here, and nothing is written back.
    if (key) await saveServiceKey(environment, { id, key });
    return { key: keyHint(key) };
  }),

  post('/api/services/add', async (call): Promise<AddedService> => {
    const { baseUrl = '', name, id } = textsOf(await call.json());
    // The new service is built inside the change, from the list as it is at that time, so its id
    // is chosen against services that another request has just added.
    const services = await changeServices(call.studio.environment, (services) => [
      ...services,
      serviceFor(baseUrl.trim(), services, { name, id }),
    ]);
    // The change appends, so the new service is the last of the returned list.
    const service = services.at(-1) as ApiService;
    return { id: service.id, service };
  }),

  post('/api/services/remove', async (call) => {
    const { environment } = call.studio;
    const { id = '' } = textsOf(await call.json());
    // Keys go first. If this fails, the service is still listed and can be removed again, whereas
    // the other order could leave keys without a service.
    await changeCredentials(environment, (credentials) => {
      // The colon added to both sides makes whole parts of the name count. For "old", the names
      // "service:old" and "service:old:b" match, but "service:old-2" does not.
      const isKept = (name: string) => !`${name}:`.startsWith(`${serviceKey(id)}:`);
      return Object.fromEntries(Object.entries(credentials).filter(([name]) => isKept(name)));
    });
    await changeServices(environment, (services) => services.filter((one) => one.id !== id));
    return { ok: true };
  }),

  get('/api/services/models', async ({ studio, url }): Promise<ServiceModels> => {
    const { searchParams: query } = url;
    // This stands outside the try, so an unknown service is a 404, while a service that cannot be
    // asked gives an empty list with the reason.
    const service = await findService(studio.environment, query.get('id'));
    try {
      const fresh = query.has('fresh');
      return { models: await serviceModels(studio.environment, service, { fresh }) };
    } catch (error) {
      return { models: [], error: messageOf(error) };
    }
  }),
];

async function findService(environment: Environment, id: unknown): Promise<ApiService> {
  const { effective } = await loadSettings(environment);
  const service = effective['connection.services'].find((one) => one.id === id);
  if (!service) throw failure('E_INPUT', '没有这个服务商。', { status: 404 });
  return service;
}

type Services = readonly ApiService[];

/**
 * The change receives the current list and returns the new one. The result is taken from the
 * settings after the change, not from an earlier reading.
 */
async function changeServices(
  environment: Environment,
  change: (services: Services) => Services,
): Promise<Services> {
  const { effective } = await changeSetting(environment, null, {
    scope: 'user',
    key: 'connection.services',
    change,
  });
  return effective['connection.services'];
}
