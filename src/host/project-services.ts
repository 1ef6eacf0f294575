import { readInterfaceLanguage } from '#config/settings';
import type { Environment } from '#config/user-paths';
import { type Language, supportedLanguage } from '#rules/languages/languages';
import { type Goal, goalNotice } from './project-switch/goal-notices.ts';
import { findProjectAccount } from './project-switch/project-account.ts';
import type { WorkingTreeUpkeep } from './project-switch/working-tree-upkeep.ts';
import type { DesktopBrowser, ProjectSpace } from './services.ts';
import type { SharedHostServices } from './shared-services.ts';

export type ServiceName = Exclude<keyof ProjectSpace, 'directory' | 'research' | 'projectActivity'>;

/** Each is given the space as it is by then: what is made later is still null. */
export type ProjectMakers = {
  readonly [Name in ServiceName]: (space: ProjectSpace, host: ProjectHost) => ProjectSpace[Name];
};

const absent = () => null;

/** In this order. Whoever builds a service puts its maker in here. */
export const projectMakers: ProjectMakers = {
  terminals: absent,
  sync: absent,
  cloud: absent,
  conversationCloud: absent,
  publisher: absent,
  executions: absent,
  workspaceFiles: absent,
  conversation: absent,
  manuscripts: absent,
  externalChat: absent,
  conversationMeta: absent,
  dshRuntime: absent,
};

/** A space in which nothing was made yet. */
export const noServices = Object.fromEntries(
  Object.keys(projectMakers).map((name) => [name, null]),
) as { [Name in ServiceName]: ProjectSpace[Name] };

/** What the host of a project does for its services. */
export interface ProjectHost {
  readonly environment: Environment;
  readonly services: SharedHostServices;
  readonly browser: DesktopBrowser | null;
  /** To be called whenever a turn or an experiment begins or ends. */
  onWorkChange(): void;
  onGoalChange(goal: Goal | null, change: { event: string }): void;
  onExperimentEnd(): void;
  /** The language of the interface, for a turn that names none. */
  readLanguage(): Promise<Language | null>;
}

export interface HostOptions {
  readonly environment: Environment;
  readonly services: SharedHostServices;
  readonly browser?: DesktopBrowser | null;
  /** Told of changes that the revision of the research does not show. */
  readonly onChange: () => void;
  /** Told whenever a turn or an experiment begins or ends. */
  readonly onWorkChange?: () => void;
}

export function createProjectHost(
  space: ProjectSpace,
  { upkeep, ...options }: HostOptions & { readonly upkeep: WorkingTreeUpkeep },
): ProjectHost {
  const { environment, services, browser = null, onChange, onWorkChange = () => {} } = options;
  return {
    environment,
    services,
    browser,
    onWorkChange,
    onGoalChange(goal, { event }) {
      onChange();
      const notice = goalNotice(goal, event);
      if (notice) services.appNotifications?.record(notice).catch(() => {}); // the page shows it too
    },
    async onExperimentEnd() {
      await upkeep.queue();
      space.conversation?.dispatch();
    },
    async readLanguage() {
      const shown = services.getUiLanguage?.() ?? browser?.language;
      if (supportedLanguage(shown)) return supportedLanguage(shown);
      const { account } = await findProjectAccount(space, services.vontrel);
      return (
        account?.displayLanguage ?? supportedLanguage(await readInterfaceLanguage(environment))
      );
    },
  };
}
