import { readNumber } from '#base/read-number';
import { readAutoDetectState } from '#config/model-catalogue-cache';
import { loadSettings } from '#config/settings';
import type { Environment } from '#config/user-paths';
import type { HostServices } from './services.ts';

type Refresher = () => Promise<unknown>;

/** Looks for new models once a day, as long as a project is open: one of the hosts does it for all. */
export class AutoDetect {
  readonly #services: Pick<HostServices, 'environment' | 'vontrel' | 'cliAgents'>;
  readonly #refreshers = new Set<Refresher>();
  #timers: readonly NodeJS.Timeout[] = [];
  #isChecking = false;
  #isClosed = false;

  constructor(services: Pick<HostServices, 'environment' | 'vontrel' | 'cliAgents'>) {
    this.#services = services;
  }

  /** The returned function ends what `refresher` is asked for. */
  register(refresher: Refresher): () => void {
    if (this.#isClosed) return () => {};
    this.#refreshers.add(refresher);
    this.#start();
    return () => {
      this.#refreshers.delete(refresher);
      if (this.#refreshers.size === 0) this.#stop();
    };
  }

  /** Refreshes the models when it is time to. */
  async check(): Promise<void> {
    if (this.#isChecking) return;
    this.#isChecking = true;
    try {
      const { due } = await readAutoDetectState(this.#services.environment);
      const [refresh] = this.#refreshers;
      if (due) await refresh?.();
    } catch {
      // the next check tries again
    } finally {
      this.#isChecking = false;
    }
  }

  close(): void {
    this.#isClosed = true;
    this.#refreshers.clear();
    this.#stop();
  }

  #start(): void {
    const { environment, vontrel } = this.#services;
    if (this.#timers.length > 0 || !isEnabled(environment)) return;
    const firstCheck = readNumber(environment.SYLVENT_MODEL_AUTO_REFRESH_INITIAL_MS) || 12_000;
    const period = readNumber(environment.SYLVENT_MODEL_AUTO_REFRESH_CHECK_MS) || 30 * 60_000;
    this.#timers = vontrel.withoutServiceContext(() => [
      setTimeout(() => this.#findCliAgents(), 1800),
      setTimeout(() => this.check(), firstCheck),
      setInterval(() => this.check(), period),
    ]);
    for (const timer of this.#timers) timer.unref();
  }

  #stop(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers = [];
  }

  /** Takes seconds, and whoever opens the model menu would wait for it. */
  async #findCliAgents(): Promise<void> {
    const { environment, cliAgents } = this.#services;
    try {
      const { effective } = await loadSettings(environment);
      await cliAgents?.detect(effective);
    } catch {
      // whoever needs the answer asks again and sees the failure
    }
  }
}

function isEnabled(environment: Environment): boolean {
  if (environment.SYLVENT_DISABLE_MODEL_AUTO_REFRESH === '1') return false;
  return environment.SYLVENT_ENABLE_MODEL_AUTO_REFRESH === '1' || !environment.SYLVENT_CODEX;
}
