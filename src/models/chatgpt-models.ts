import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type CatalogModel,
  type CatalogProbe,
  probeCodexModels,
  readCachedModels,
} from '#agent/codex/model-catalogue';
import { codexHome } from '#agent/codex/program';
import type { MenuModel } from '#api/models';
import { shareRunning } from '#base/share-running';
import {
  clearCachedServiceModels,
  modelCatalogTtlMs,
  readCachedServiceModels,
  writeCachedServiceModels,
} from '#config/model-catalogue-cache';
import type { Environment } from '#config/user-paths';
import { chatgptService, modelRef } from '#rules/models/model-refs';

/** What is kept can be a name alone. */
type KeptModel = CatalogModel | string;

interface KnownModels {
  readonly models: Promise<readonly MenuModel[]>;
  readonly until: number;
}

/** The questions of all hosts that wait for an answer, by the home of Codex. */
const running = new Map<string, Promise<CatalogProbe>>();
const retryMs = 2500;
/** For a list that may not be the account's. */
const unverifiedMs = 4000;

/** The models of the ChatGPT subscription, as one host knows them. */
export class ChatgptModels {
  readonly #onNews: () => void;
  #version = 0;
  #known: KnownModels | null = null;
  #retry: NodeJS.Timeout | undefined;

  /** `onNews` is called when better models are found than those that were listed. */
  constructor(onNews: () => void) {
    this.#onNews = onNews;
  }

  /** Raised whenever there may be other models; an answer to an older question is not kept. */
  get version(): number {
    return this.#version;
  }

  forget(): void {
    this.#version++;
    this.#known = null;
  }

  list(environment: Environment): Promise<readonly MenuModel[]> {
    if (this.#known && Date.now() < this.#known.until) return this.#known.models;
    const models = this.#find(environment);
    const known = { models, until: Date.now() + modelCatalogTtlMs(environment) };
    const forget = () => {
      if (this.#known === known) this.#known = null;
    };
    models.then((found) => found.length === 0 && forget(), forget);
    this.#known = known;
    return models;
  }

  async #find(environment: Environment): Promise<readonly MenuModel[]> {
    const kept = await readKeptModels(environment);
    if (!kept) return toMenu((await this.refresh(environment, { retry: true })).models);
    if (Date.now() - kept.fetchedAt >= modelCatalogTtlMs(environment)) {
      this.refresh(environment).catch(() => {}); // the old list serves until it succeeds
    }
    return toMenu(kept.models);
  }

  /** Asks ChatGPT; with `retry` once more, a little later, when it could not be reached. */
  async refresh(environment: Environment, { retry = false } = {}): Promise<CatalogProbe> {
    const version = this.#version;
    const probe = await shareRunning(running, codexHome(environment), () =>
      probeCodexModels(environment, { refreshToken: true, cacheKey: chatgptService.id }),
    );
    if (version !== this.#version) return probe;
    if (probe.models.length > 0) {
      const ttl = modelCatalogTtlMs(environment);
      const lasting = isVerified(probe) ? ttl : Math.min(ttl, unverifiedMs);
      this.#known = { models: Promise.resolve(toMenu(probe.models)), until: Date.now() + lasting };
    }
    if (retry && !isVerified(probe)) this.#retryLater(environment);
    return probe;
  }

  /** Pages are told only of a success: asking again, they would begin the next retry. */
  #retryLater(environment: Environment): void {
    if (this.#retry || environment.SYLVENT_CODEX) return;
    this.#retry = setTimeout(async () => {
      this.#retry = undefined;
      const version = this.#version;
      const probe = await this.refresh(environment).catch(() => null);
      const isNews = probe && isVerified(probe) && probe.models.length > 0;
      if (isNews && version === this.#version) this.#onNews();
    }, retryMs).unref();
  }

  stop(): void {
    clearTimeout(this.#retry);
    this.forget(); // what is still under way begins nothing new
  }
}

/** To be called when the sign-in has changed: what is kept of the models is another account's. */
export async function forgetChatgptModels(environment: Environment): Promise<void> {
  const home = codexHome(environment);
  await running.get(home)?.catch(() => {}); // its answer would be kept as well
  await Promise.allSettled([
    rm(join(home, 'models_cache.json'), { force: true }),
    rm(join(home, 'model_catalog.json'), { force: true }),
    clearCachedServiceModels(environment, chatgptService.id),
  ]);
}

function isVerified({ remoteFailed, fromCache }: CatalogProbe): boolean {
  return fromCache || !remoteFailed;
}

/** Codex keeps a list, and so does Sylvent, which outlives that of Codex. The newer one counts. */
async function readKeptModels(environment: Environment) {
  const [cached, kept] = await Promise.all([
    readCachedModels(environment),
    readCachedServiceModels<KeptModel>(environment, chatgptService.id),
  ]);
  const keptAt = kept?.models.length ? kept.fetchedAt : -1;
  if (!cached || cached.fetchedAt < keptAt) return keptAt < 0 ? null : kept;
  if (cached.fetchedAt > keptAt) {
    const { models, fetchedAt } = cached;
    const news = { models, fetchedAt, authExpired: kept?.authExpired };
    await writeCachedServiceModels(environment, chatgptService.id, news);
  }
  return cached;
}

function toMenu(models: readonly KeptModel[]): MenuModel[] {
  return models.map((model) => {
    const known = typeof model === 'string' ? { slug: model, name: model } : model;
    return { ...known, ref: modelRef(chatgptService.id, known.slug) };
  });
}
