import type { StoredAccount } from '#account/accounts';
import type { ServiceContext } from '#account/service-context';
import type { SessionStore } from '#account/session-store';
import type { ProjectSpace } from '#host/services';

/** For whom a project acts: at the site to which it is bound, else at the current one. */
export async function findProjectAccount(
  { cloud }: Pick<ProjectSpace, 'cloud'>,
  vontrel: SessionStore,
): Promise<{ context: ServiceContext; account: StoredAccount | null }> {
  const context = cloud?.site
    ? vontrel.contexts.context(vontrel.resolveSite(cloud.site))
    : await vontrel.serviceContext();
  return { context, account: await vontrel.saved(context) };
}

/** Makes changes of the research those of whoever is signed in, and returns the account. */
export async function identifyResearch(
  space: Pick<ProjectSpace, 'cloud' | 'research'>,
  vontrel: SessionStore,
): Promise<StoredAccount | null> {
  const { context, account } = await findProjectAccount(space, vontrel);
  const { name, slug } = account?.account ?? {};
  space.research.identify({ name, slug: slug ?? undefined }, context.identity);
  return account;
}
