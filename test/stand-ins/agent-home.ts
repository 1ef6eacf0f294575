import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ModelConnection } from '#agent/agent-run';
import type { ModelService } from '#stand-ins/model-service';

/** A user's computer in a folder: with this environment nothing of the real user's is touched. */
export interface AgentHome {
  readonly directory: string;
  readonly environment: Readonly<Record<string, string>>;
  path(name: string): string;
  remove(): Promise<void>;
}

export async function createAgentHome(): Promise<AgentHome> {
  const directory = await mkdtemp(join(tmpdir(), 'sylvent-agent-'));
  const path = (name: string) => join(directory, name);
  const environment = {
    PATH: process.env.PATH ?? '',
    HOME: directory,
    TMPDIR: path('tmp'), // Codex wants its home outside the temporary folder
    SYLVENT_CODEX_HOME: path('codex'),
    SYLVENT_SETTINGS: path('.sylvent/settings.json'),
    SYLVENT_CREDENTIALS: path('.sylvent/credentials.json'),
    SYLVENT_COMPUTE: path('.sylvent/compute.json'),
    SYLVENT_MODEL_CACHE: path('.sylvent/model-catalog-cache.json'),
  };
  await mkdir(environment.TMPDIR);
  // a program that has just been ended may still be writing
  const remove = () => rm(directory, { recursive: true, force: true, maxRetries: 5 });
  return { directory, environment, path, remove };
}

/** How Codex reaches a model service of the Responses form. */
export function connectTo(service: Pick<ModelService, 'url'>): ModelConnection {
  const provider = {
    name: 'Stand-in',
    base_url: service.url,
    wire_api: 'responses',
    env_key: 'SYLVENT_API_KEY',
    request_max_retries: 0,
    stream_max_retries: 2,
  };
  const lines = Object.entries(provider).map(
    ([key, value]) => `model_providers.sylvent.${key}=${JSON.stringify(value)}`,
  );
  return {
    service: 'stand-in',
    config: ['model_provider="sylvent"', ...lines],
    env: { SYLVENT_API_KEY: 'key-of-the-stand-in' },
    search: 'none',
    label: 'Stand-in',
  };
}
