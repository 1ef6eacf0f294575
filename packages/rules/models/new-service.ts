import { cutText } from '#base/cut-text';
import { type ApiService, isServiceId } from './api-services.ts';
import { officialBase, providerFor } from './model-providers.ts';

/** The record of a service that is about to be added; whether it may be is checked when it is saved. */
export function serviceFor(
  baseUrl: string,
  services: readonly ApiService[],
  options: { readonly id?: string; readonly name?: string } = {},
): ApiService {
  const provider = providerFor(baseUrl);
  const url = URL.parse(baseUrl);
  const name = options.name?.trim() || provider?.name || url?.hostname || baseUrl;
  return {
    id: newServiceId(options.id?.trim() || provider?.id || 'custom', services),
    name: cutText(name, 60),
    baseUrl,
    wire: provider?.wire ?? 'responses',
    search: provider?.webSearch ?? url?.host === URL.parse(officialBase)?.host,
    models: [],
  };
}

export function newServiceId(base: string, services: readonly ApiService[]): string {
  const stem = isServiceId(base) ? base : 'custom';
  const taken = new Set(services.map(({ id }) => id));
  let id = stem;
  // The longest id leaves no room for a number.
  for (let number = 2; taken.has(id); number++) id = `${stem.slice(0, 37)}-${number}`;
  return id;
}
