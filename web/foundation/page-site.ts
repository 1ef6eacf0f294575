import { isChinaHostname, isProjectHostname } from '#rules/sites/site-suites';

export interface PageSite {
  readonly origin: string;
  /** Served by a website and not by a project host. */
  readonly isHosted: boolean;
  /** Served by the Chinese website. */
  readonly china: boolean;
}

/** Where this page comes from; outside a browser, from nowhere. */
export function pageSite(origin = globalThis.window?.location.origin ?? ''): PageSite {
  return {
    origin,
    isHosted: origin !== '' && !isProjectHostname(origin),
    china: isChinaHostname(origin),
  };
}
