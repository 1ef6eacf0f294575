import type { ErrorLog } from '#config/error-log';
import type { Environment } from '#config/user-paths';
import type { ModelCatalog } from '#models/model-catalog';
import type { ChatStreams } from './chat-stream.ts';
import type { ProjectSwitch } from './project-switch.ts';
import type { DesktopBrowser, InitialAccount, ProjectSpace, SpeechHub } from './services.ts';
import type { SharedHostServices } from './shared-services.ts';
import type { Snapshots } from './snapshot.ts';

/** What a project host is started with. */
export interface StudioOptions {
  /** The project's folder; else the last one that was open. */
  readonly directory?: string;
  /** Where new projects are made. */
  readonly projectsDirectory?: string;
  readonly environment?: Environment;
  readonly browser?: DesktopBrowser;
  readonly initialAccount?: InitialAccount;
  /** Those of the process; without them the host has its own. */
  readonly sharedServices?: SharedHostServices;
  /** The other open projects, by folder. */
  readonly peerProjects?: () => ReadonlyMap<string, { open: boolean; busy: boolean }>;
  readonly onSettingChange?: (effective: unknown) => void;
  readonly onWorkChange?: () => void;
  /** Told the name of each step of opening. */
  readonly onStage?: (stage: string) => void;
  /** Leaves upkeep of the project for after the opening. */
  readonly deferBackgroundWork?: boolean;
  /** Stops the host, also while it opens. */
  readonly signal?: AbortSignal;
}

/** All that the routes of a project host work with. */
export interface Studio {
  readonly environment: Environment;
  readonly options: StudioOptions;
  readonly services: SharedHostServices;
  readonly errorLog: ErrorLog;
  /** The services of the project that is open now. Whoever waits compares it afterwards. */
  readonly space: ProjectSpace;
  readonly projects: ProjectSwitch;
  readonly snapshots: Snapshots;
  readonly chatStreams: ChatStreams;
  readonly models: ModelCatalog;
  readonly speech: SpeechHub | null;
  /** The project that was open last and is gone, until a page has been told. */
  missingProject: { readonly name: string; readonly directory: string } | null;
}
