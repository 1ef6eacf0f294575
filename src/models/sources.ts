import type { ModelConnection } from '#agent/agent-run';
import type { CliAgentStatus, PlatformCatalog } from '#api/connection';
import type { ModelGroup } from '#api/models';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import type { ModelTarget } from '#rules/models/model-refs';
import type { SearchMode } from '#rules/models/search-mode';

/** Where models come from besides ChatGPT and the user's own API services. */
export interface ModelSources {
  readonly environment: Environment;
  readonly platform?: PlatformModels | null;
  readonly cliAgents?: CliAgents | null;
}

/** The models that the account's website offers. */
export interface PlatformModels {
  catalog(options?: { refresh?: boolean }): Promise<PlatformCatalog>;
  /** What is known now. `warm` reads the catalogue in the background for the next time. */
  peekCatalog(options?: { warm?: boolean }): Promise<PlatformCatalog>;
  /** The account for which a run is admitted. */
  scope(): Promise<PlatformScope>;
  require(model: string | null, scope?: PlatformScope): Promise<ModelTarget>;
  connect(model: string | null, options: PlatformRun): Promise<PlatformConnection>;
  /** The account has changed. */
  changed(): Promise<unknown>;
  close(): Promise<unknown>;
}

export interface PlatformScope {
  readonly site: string;
  readonly accountId: string;
  readonly sessionGeneration: string;
}

export interface PlatformRun {
  readonly scope?: PlatformScope;
  readonly taskId?: string;
  readonly observeChat?: boolean;
}

/** A connection that is to be closed after the run. */
export interface OpenConnection extends ModelConnection {
  readonly search?: SearchMode;
  /** The figures of the run, as its stream is read. */
  readonly chatUsage?: unknown;
  readonly close?: () => unknown;
}

/** Leads to a proxy on this computer, which answers for this run alone. */
export interface PlatformConnection extends OpenConnection {
  readonly baseUrl: string;
  readonly env: { readonly SYLVENT_API_KEY: string };
}

/** The coding agents of others on this computer. */
export interface CliAgents {
  detect(settings: Settings, options?: { fresh?: boolean }): Promise<readonly CliAgentStatus[]>;
  /** Forgets what was detected. */
  clearCache(): void;
  modelGroups(settings: Settings, options?: { fresh?: boolean }): Promise<readonly ModelGroup[]>;
  /** The reference of a model that is ready to be used. */
  readyDefault(settings: Settings): Promise<string | null>;
  /** Fails with `NO_CONNECTION` unless the agent is there, enabled and signed in. */
  require(settings: Settings, target: { driver: string; model: string }): Promise<ModelTarget>;
  connection(
    settings: Settings,
    target: ModelTarget & { readonly search: SearchMode },
  ): Promise<OpenConnection>;
}
