import { AsyncLocalStorage } from 'node:async_hooks';
import { failure } from '#base/failure';
import type { Site } from '#rules/sites/sites';

/** At which site and for which account something is done. */
export interface ServiceContext extends Site {
  /** Aborted when the program stops. */
  readonly signal: AbortSignal;
  /** The session that a page showed when it asked; `signed-out` when it showed none. */
  readonly expectedSession?: string;
  /** The key of the account. */
  readonly accountId?: string;
}

/** Keeps apart for whom each request acts; all work that a request starts acts for the same. */
export class ServiceContexts {
  readonly sites: readonly Site[];
  readonly #running = new AsyncLocalStorage<ServiceContext | null>();
  readonly #stopping = new AbortController();

  constructor(sites: readonly Site[]) {
    this.sites = sites;
  }

  get signal(): AbortSignal {
    return this.#stopping.signal;
  }

  /** The context of the running request. */
  get running(): ServiceContext | null {
    return this.#running.getStore() ?? null;
  }

  run<Result>(context: ServiceContext | null, operation: () => Result): Result {
    return this.#running.run(context, operation);
  }

  siteOf(origin: string): Site | null {
    return this.sites.find((site) => site.origin === origin) ?? null;
  }

  context(
    origin: string,
    { expectedSession, accountId }: Pick<ServiceContext, 'expectedSession' | 'accountId'> = {},
  ): ServiceContext {
    const site = this.siteOf(origin);
    if (!site) {
      const message = `${origin} 不在已知网站中，请检查网站配置。`;
      throw failure('E_SITE_UNKNOWN', message, { status: 409 });
    }
    return { ...site, signal: this.signal, expectedSession, accountId };
  }

  stop(): void {
    this.#stopping.abort(failure('E_STOPPED', '宿主已停止，未完成的网站请求已取消。'));
  }
}

/** Fails once the program stops: what is still under way then may change nothing any more. */
export function assertService(context: ServiceContext): ServiceContext {
  context.signal.throwIfAborted();
  return context;
}
