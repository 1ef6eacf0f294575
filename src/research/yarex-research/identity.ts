import { officialIdentity } from '#rules/sites/sites';
import type { Author } from '#view/projected-record';

/** Who is signed in at a site. */
export interface Account {
  readonly name?: string;
  readonly slug?: string;
}

/** A signed-in person as the research names them. */
export interface ResearchIdentity {
  readonly author: Pick<Author, 'name' | 'identifier'>;
  /** The author of their commits. */
  readonly commits: { readonly name: string; readonly email: string };
}

/** Null for whoever is not signed in. */
export function researchIdentity(account: Account | null, site: string): ResearchIdentity | null {
  const { name, slug } = account ?? {};
  if (!name) return null;
  const official = officialIdentity(site);
  const identifier = slug && (official ? slug : `${site}/${slug}`);
  const host = official ? officialHost : (URL.parse(site)?.hostname ?? site);
  const login = slug || 'account';
  return {
    author: { name, ...(identifier && { identifier }) },
    commits: {
      name: /[^\s.,:;<>"'\\]/.test(name) ? name : login, // git takes no name without a letter
      email: `${login}@${noReplyLabel}.${host}`,
    },
  };
}

// Nobody can register a domain that ends in `.invalid`, so no mail ever reaches a stranger.
const officialHost = 'sylvent.invalid';
const noReplyLabel = 'users.noreply';
