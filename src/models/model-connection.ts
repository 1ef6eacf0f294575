/*
 * Turns a chosen model into what an agent needs to reach it: a service id, configuration entries,
 * environment variables and a label. `modelConnection` wraps `connect`, which tries the platform,
 * then command-line agents, then ChatGPT, and last an API service with a key. Only that last case
 * goes on to `reach`, which picks a direct address or the chat bridge. An absent platform, agent
 * source or key ends in a thrown failure, not in a partial connection.
 */
import { chatBridge } from '#agent/chat-bridge';
import { withConfiguredCodex } from '#agent/codex/program';
import type { Settings } from '#config/setting-keys';
import type { ApiService } from '#rules/models/api-services';
import { isCliServiceId, type ModelTarget, platformService } from '#rules/models/model-refs';
import { searchMode } from '#rules/models/search-mode';
import { cliAgentsOf, platformOf, requireKey } from './require-connection.ts';
import type { ModelSources, OpenConnection, PlatformRun } from './sources.ts';

interface ConnectionOptions extends PlatformRun {
  readonly settings: Settings;
  readonly target: ModelTarget;
}

/** How an agent reaches its model. Whoever gets a `close` calls it after the run. */
export async function modelConnection(
  sources: ModelSources,
  options: ConnectionOptions,
): Promise<OpenConnection> {
  const { environment } = sources;
  const { SYLVENT_CODEX: codexPath } = withConfiguredCodex(environment, options.settings);
  // An equal path adds nothing; a differing one is spread last, so it wins over what `connect`
  // returned.
  const isOwn = codexPath !== environment.SYLVENT_CODEX;
  return { ...(await connect(sources, options)), ...(isOwn && { codexPath }) };
}

async function connect(
  sources: ModelSources,
  { settings, target, ...run }: ConnectionOptions,
): Promise<OpenConnection> {
  const { service, model } = target;
  // `run` is what remains of the options: the platform gets all of it, while `reach` reads
  // `observeChat` alone.
  if (service.id === platformService.id) return platformOf(sources).connect(model, run);
  const search = searchMode(settings, service);
  if (isCliServiceId(service.id)) {
    return cliAgentsOf(sources).connection(settings, { ...target, search });
  }
  const { id, name: label } = service;
  if (!service.baseUrl) return { service: id, config: [], env: {}, search, label }; // ChatGPT
  // Asked for before `reach`, so a service without a key fails before a bridge address is
  // requested.
  const key = await requireKey(sources.environment, service);
  return { service: id, env: { SYLVENT_API_KEY: key }, search, ...(await reach(service, run)) };
}

/** Codex speaks Responses only; for other services the host translates. */
async function reach(service: ApiService, { observeChat }: PlatformRun) {
  const { name, baseUrl, wire } = service;
  const label = `${name} ${baseUrl}`;
  if (wire === 'responses') return { config: providerSettings(name, baseUrl), label };
  const bridge = chatBridge();
  // Observing may bring further fields beside `url`, which join the connection; otherwise
  // `observed` is empty.
  const { url, ...observed } = observeChat
    ? await bridge.observe(baseUrl)
    : { url: await bridge.url(baseUrl) };
  return {
    config: providerSettings(name, url),
    label: `${label}（Chat Completions，经协议转换）`,
    bridgeOrigin: new URL(baseUrl).origin,
    ...observed,
  };
}

/** The key stands in the agent's environment alone, where the commands that it runs do not see it. */
function providerSettings(name: string, url: string): string[] {
  // `JSON.stringify` quotes and escapes, so a name that itself holds quotation marks cannot end
  // its value early. `wire_api` is the same for both paths, since the bridge takes Responses too.
  return [
    'model_provider="sylvent"',
    `model_providers.sylvent.name=${JSON.stringify(name)}`,
    `model_providers.sylvent.base_url=${JSON.stringify(url)}`,
    'model_providers.sylvent.env_key="SYLVENT_API_KEY"',
    'model_providers.sylvent.wire_api="responses"',
    'model_providers.sylvent.request_max_retries=0',
    'model_providers.sylvent.stream_max_retries=2',
    'shell_environment_policy.exclude=["SYLVENT_API_KEY"]',
    'features.apps=false',
  ];
}
