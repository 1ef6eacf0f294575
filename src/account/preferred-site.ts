import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type Environment, userSettingsPath } from '#config/user-paths';
import { preferredSiteIdFromSettings } from '#rules/sites/sites';

type SiteId = 'global' | 'cn';

/** The site at which somebody starts who is not signed in, as the saved settings have it. */
export class PreferredSite {
  readonly #environment: Environment;
  readonly #fallback: SiteId;
  #id: SiteId;
  #followed: { chosen: unknown; id: SiteId } | undefined;

  constructor(environment: Environment) {
    this.#environment = environment;
    this.#fallback = environment.SYLVENT_SERVICE_REGIONS ? 'cn' : 'global';
    this.#id = this.#fallback;
  }

  /** As the settings had it when they were last read. */
  get id(): SiteId {
    return this.#id;
  }

  async sync(): Promise<SiteId> {
    const settings = await readSiteSettings(this.#environment);
    this.#id = preferredSiteIdFromSettings(settings, { fallback: this.#fallback });
    this.#followed ??= { chosen: settings['general.accountSite'], id: this.#id };
    return this.#id;
  }

  /** Tells what is new since the last call: the site that the user chose, the place to start. */
  async follow(chosen: unknown): Promise<{ isChosen: boolean; isMoved: boolean }> {
    const before = this.#followed;
    const id = await this.sync();
    this.#followed = { chosen, id };
    return { isChosen: chosen !== before?.chosen, isMoved: id !== before?.id };
  }
}

async function readSiteSettings(environment: Environment): Promise<Record<string, unknown>> {
  const { SYLVENT_SETTINGS, SYLVENT_VONTREL } = environment;
  const file =
    SYLVENT_VONTREL && !SYLVENT_SETTINGS
      ? join(dirname(SYLVENT_VONTREL), 'settings.json')
      : userSettingsPath(environment);
  const stored = await readFile(file, 'utf8')
    .then((text) => JSON.parse(text))
    .catch(() => null); // whoever changes settings hears what is wrong with the file
  const { accountSite, region, downloadSource } = Object(stored?.general);
  return {
    'general.accountSite': accountSite,
    'general.region': region,
    'general.downloadSource': downloadSource,
  };
}
