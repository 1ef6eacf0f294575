import type { LoginView, PlatformCatalog } from '#api/connection';
import type { ModelSources } from './sources.ts';

/** What the model menu needs of the services that all hosts share. */
export interface CatalogServices extends ModelSources {
  readonly vontrel: { withoutServiceContext<Result>(operation: () => Result): Result };
  readonly login: { view(): LoginView | null };
  readonly quota: { clearCache(): void } | null;
  invalidateModelCatalog(notice: CatalogNotice): void;
  subscribeModelCatalog(listener: (notice: CatalogNotice) => unknown): () => void;
  registerModelRefresher(refresh: () => Promise<unknown>): () => void;
}

/** Says that there may be other models than before. */
export interface CatalogNotice {
  /** They are read when somebody asks for them. */
  readonly skipRefresh?: boolean;
  /** Somebody has just signed in to ChatGPT. */
  readonly freshLogin?: boolean;
}

/** The menu has other models, too, while the platform does not answer. */
export async function readPlatformCatalog(
  { platform }: ModelSources,
  { isPatient = true, refresh }: { isPatient?: boolean; refresh?: boolean } = {},
): Promise<PlatformCatalog> {
  const none = { enabled: false, canUse: false, models: [] };
  try {
    const catalog = isPatient
      ? platform?.catalog({ refresh })
      : platform?.peekCatalog({ warm: true });
    return (await catalog) ?? none;
  } catch {
    return { ...none, reason: 'unavailable' };
  }
}
