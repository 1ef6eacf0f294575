import type { AgentOptions } from '#agent/agent-run';
import { readCachedModels } from '#agent/codex/model-catalogue';
import { chooseSandboxBackend, type WindowsSandboxLevel } from '#agent/sandbox/sandbox-backends';
import { failure } from '#base/failure';
import { prepareCatalog, projectCatalog, userCatalog } from '#config/compute-catalog';
import type { Environment } from '#config/user-paths';

/** The options of a run of Codex, with everything decided that they leave open. */
export interface ResolvedOptions extends AgentOptions {
  readonly environment: Environment;
  /** Where the program itself is chosen by, and what it keeps. */
  readonly codexEnvironment: Environment;
  readonly model: string | null;
  readonly web: WebTools;
  /** May look and not touch. */
  readonly isReading: boolean;
  readonly sandboxBackend: WindowsSandboxLevel;
  /** Folders that the agent must not see. */
  readonly hidden: readonly string[];
}

export interface WebTools {
  /** Whether the model's own service searches. */
  readonly isNative: boolean;
  /** The host's tools: to search and to read pages, only to read them, or none. */
  readonly host: 'search' | 'read' | '';
}

export async function resolveOptions(options: AgentOptions): Promise<ResolvedOptions> {
  const { environment = process.env, connection, webSearch = true, access } = options;
  const usesSignIn = (connection?.service || 'chatgpt') === 'chatgpt';
  if (!usesSignIn && !options.model) throw failure('E_INPUT', '这个服务商还没有添加模型。');
  const chosen = environment.SYLVENT_CODEX || connection?.codexPath;
  const hasCachedModels = usesSignIn && !chosen;
  return {
    ...options,
    environment,
    codexEnvironment: { ...environment, SYLVENT_CODEX: chosen },
    model: options.model || (hasCachedModels ? await findDefaultModel(environment) : null),
    web: chooseWebTools(connection?.search, { webSearch }),
    isReading: options.readOnly || access === 'read',
    sandboxBackend: chooseSandboxBackend(options),
    hidden: await prepareCatalogues(environment, options.projectDirectory),
  };
}

function chooseWebTools(search = 'native', { webSearch }: { webSearch: boolean }): WebTools {
  if (!webSearch) return { isNative: false, host: '' };
  return { isNative: search === 'native', host: search === 'host' ? 'search' : 'read' };
}

async function findDefaultModel(environment: Environment): Promise<string | null> {
  const { models = [] } = (await readCachedModels(environment)) ?? {};
  const model = models.find(({ isDefault }) => isDefault) ?? models[0];
  return model?.slug ?? null;
}

/** The addresses of the machines for experiments are not the agent's business. */
async function prepareCatalogues(
  environment: Environment,
  project: string | null | undefined,
): Promise<string[]> {
  await prepareCatalog(userCatalog(environment));
  if (!project) return [];
  const layer = projectCatalog(project);
  await prepareCatalog(layer);
  return [layer.directory];
}
