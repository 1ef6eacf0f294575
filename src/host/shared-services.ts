import { SessionStore } from '#account/session-store';
import { Listeners } from '#base/listeners';
import { runSteps } from '#base/run-steps';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import type { CatalogNotice } from '#models/catalog-services';
import { CodexLogin } from '#models/chatgpt-login';
import { forgetChatgptModels } from '#models/chatgpt-models';
import { AutoDetect } from './auto-detect.ts';
import type { HostServices } from './services.ts';

/** What there is once, however many projects are open. */
export interface SharedHostServices extends HostServices {
  /** The one sign-in to ChatGPT. */
  readonly login: CodexLogin;
  /** Set by the desktop once it has made it. */
  remoteExecutor: RemoteExecutor | null;
  /** The language of the desktop's menus. */
  getUiLanguage?: () => string;
  /** Tells every host that there may be other models now. */
  invalidateModelCatalog(notice?: CatalogNotice): void;
  subscribeModelCatalog(listener: (notice: CatalogNotice) => unknown): () => void;
  /** Has a host look for new models for all of them; the returned function ends that. */
  registerModelRefresher(refresh: () => Promise<unknown>): () => void;
  /** Looks for new models when it is time to, as after the computer slept. */
  checkAndRunAutoDetect(): Promise<void>;
  /** To be called after each change of a setting. */
  notifySettingChange(effective: Settings): Promise<void>;
  subscribeSettingChange(listener: (effective: Settings) => unknown): () => void;
  close(): Promise<void>;
}

/** Does here what the user asks for on another device. */
export interface RemoteExecutor {
  refresh(): Promise<unknown>;
  view(): { readonly activeTaskCount: number };
  stop(): Promise<unknown>;
}

interface Options {
  readonly environment?: Environment;
  /** Those that are there already. They are closed with the others. */
  readonly services?: Partial<HostServices>;
  readonly remoteExecutor?: RemoteExecutor | null;
}

export function createSharedHostServices({
  environment = process.env,
  services: given = {},
  remoteExecutor = null,
}: Options = {}): SharedHostServices {
  const services = makeServices(environment, given);
  const catalogListeners = new Listeners<CatalogNotice>();
  const settingListeners = new Listeners<Settings>();
  const autoDetect = new AutoDetect(services);
  let closing: Promise<void> | undefined;

  const shared: SharedHostServices = {
    ...services,
    remoteExecutor,
    login: new CodexLogin(environment, async (signedIn = environment) => {
      await forgetChatgptModels(signedIn);
      shared.invalidateModelCatalog({ freshLogin: true });
    }),
    invalidateModelCatalog: (notice = {}) =>
      services.vontrel.withoutServiceContext(() => catalogListeners.tell(notice)),
    subscribeModelCatalog: (listener) => catalogListeners.add(listener),
    registerModelRefresher: (refresh) => autoDetect.register(refresh),
    checkAndRunAutoDetect: () => autoDetect.check(),
    async notifySettingChange(effective) {
      try {
        await services.vontrel.applySettings(effective);
      } finally {
        settingListeners.tell(effective);
      }
    },
    subscribeSettingChange: (listener) => settingListeners.add(listener),
    close() {
      closing ??= closeServices();
      return closing;
    },
  };

  const endAccountNews = services.vontrel.subscribeAccount(async () => {
    services.pluginCatalog?.invalidate();
    shared.invalidateModelCatalog();
    await Promise.allSettled([services.platform?.changed(), shared.remoteExecutor?.refresh()]);
  });

  /** What uses others goes before them. */
  async function closeServices() {
    let restoring: Promise<unknown> | undefined;
    await runSteps([
      () => autoDetect.close(),
      endAccountNews,
      () => shared.login.cancel(),
      () => shared.remoteExecutor?.stop(),
      () => services.platform?.close(),
      () => services.vontrel.close(),
      () => services.analyticsPages?.stop(),
      () => {
        restoring = services.cloudProjects?.stop();
      },
      () => services.agentHistory?.close(),
      () => services.featurePacks?.close(),
      () => services.mineruPack?.close(),
      () => services.speechPack?.close(),
      () => restoring,
    ]);
  }

  return shared;
}

type Makers = {
  readonly [Name in Exclude<keyof HostServices, 'environment'>]: (
    made: HostServices,
  ) => HostServices[Name];
};

const absent = () => null;

/** In this order; each gets those above it. Whoever builds a service puts its maker in here. */
const makers: Makers = {
  vontrel: ({ environment }) => new SessionStore({ environment }),
  publicResearch: absent,
  pluginCatalog: absent,
  platform: absent,
  cliAgents: absent,
  cliInstaller: absent,
  plugins: absent,
  featurePacks: absent,
  mineruPack: absent,
  speechPack: absent,
  appNotifications: absent,
  cloudProjects: absent,
  agentHistory: absent,
  analyticsPages: absent,
  quota: absent,
  usage: absent,
};

function makeServices(environment: Environment, given: Partial<HostServices>): HostServices {
  const made: Record<string, unknown> = { environment };
  for (const [name, make] of Object.entries(makers)) {
    made[name] = given[name as keyof Makers] ?? make(made as unknown as HostServices);
  }
  return made as unknown as HostServices;
}
