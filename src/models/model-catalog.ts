import { withConfiguredCodex } from '#agent/codex/program';
import type { ConnectionView } from '#api/connection';
import type { MenuModel, ModelMenu, RefreshedModels } from '#api/models';
import type { Settings } from '#config/setting-keys';
import { loadSettings } from '#config/settings';
import type { CatalogNotice, CatalogServices } from './catalog-services.ts';
import { ChatgptModels } from './chatgpt-models.ts';
import { chatgptStatus } from './chatgpt-status.ts';
import { type ConnectionOptions, readConnection } from './model-catalog/connection-view.ts';
import { readModelMenu } from './model-catalog/model-menu.ts';
import { refreshModels } from './model-catalog/refresh-models.ts';

/** The models that one host offers. */
export class ModelCatalog {
  readonly #services: CatalogServices;
  readonly #chatgpt: ChatgptModels;
  #refreshing: Promise<RefreshedModels> | null = null;
  #subscriptions: readonly (() => void)[] = [];

  constructor(services: CatalogServices) {
    this.#services = services;
    const onNews = () => services.invalidateModelCatalog({ skipRefresh: true });
    this.#chatgpt = new ChatgptModels(onNews);
  }

  /** Another number means: there may be other models than before. */
  get version(): number {
    return this.#chatgpt.version;
  }

  /** From now on the host hears of changes, and looks for new models when it is its turn. */
  start(): void {
    if (this.#subscriptions.length > 0) return;
    this.#subscriptions = [
      this.#services.subscribeModelCatalog((notice) => this.invalidate(notice)),
      this.#services.registerModelRefresher(() => this.refreshAll()),
    ];
  }

  stop(): void {
    for (const end of this.#subscriptions) end();
    this.#subscriptions = [];
    this.#chatgpt.stop();
  }

  bump(): void {
    this.#chatgpt.forget();
  }

  /** Unless told otherwise, reads the models of ChatGPT, so that nobody has to wait for them. */
  async invalidate({ skipRefresh, freshLogin }: CatalogNotice = {}): Promise<void> {
    this.bump();
    if (skipRefresh) return;
    const { environment } = this.#services;
    const { effective } = await loadSettings(environment);
    const codex = withConfiguredCodex(environment, effective);
    if (!(await chatgptStatus(codex)).loggedIn) return;
    await (freshLogin ? this.#chatgpt.refresh(codex, { retry: true }) : this.#chatgpt.list(codex));
  }

  models(): Promise<ModelMenu> {
    return readModelMenu(this.#services, (settings) => this.chatgptModels(settings));
  }

  chatgptModels(settings: Settings): Promise<readonly MenuModel[]> {
    const { environment, vontrel } = this.#services;
    const codex = withConfiguredCodex(environment, settings);
    return vontrel.withoutServiceContext(() => this.#chatgpt.list(codex)); // it goes on by itself
  }

  connection(options: ConnectionOptions = {}): Promise<ConnectionView> {
    if (options.rescan) {
      this.#services.quota?.clearCache();
      this.bump();
    }
    return readConnection(this.#services, options);
  }

  /** Asks every service for its models; who asks meanwhile gets the same answer. */
  refreshAll(): Promise<RefreshedModels> {
    this.#refreshing ??= this.#refreshAll().finally(() => {
      this.#refreshing = null;
    });
    return this.#refreshing;
  }

  async #refreshAll(): Promise<RefreshedModels> {
    const figures = await refreshModels(this.#services, this.#chatgpt);
    const [models, connection] = await Promise.all([
      this.models(),
      this.connection({ includePlatform: true }),
    ]);
    return { models, connection, ...figures, lastAutoDetectAt: connection.lastAutoDetectAt };
  }
}
