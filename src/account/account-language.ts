import type { Environment } from '#config/user-paths';
import type { Language } from '#rules/languages/languages';
import { findCurrent } from './accounts.ts';
import { SessionStore } from './session-store.ts';

/** For the desktop shell, which chooses its language before there is any host. */
export async function readAccountLanguage(environment?: Environment): Promise<Language | null> {
  try {
    const account = findCurrent(await new SessionStore({ environment }).readAll());
    return account?.displayLanguage ?? null;
  } catch {
    return null; // the host that follows says what is wrong
  }
}
