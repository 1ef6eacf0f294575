/*
 * Draws a view inside both providers and reads its lines back, to show that scoped keys, values,
 * counts and rich texts reach the page, and that a change of language does too.
 */
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { setLanguagePreference } from '#web/foundation/language.ts';
import { LocaleProvider } from '#web/foundation/locale-provider.tsx';
import { AccountCenterIntlProvider, accountCenterMessages } from './account-center-messages.tsx';
import { useScopedTranslator } from './scoped-translator.ts';

const choose = (preference: string) => setLanguagePreference(preference, { persist: false });
// The language is state of the module and outlives a test, so it is put back after it.
afterEach(() => choose('system'));

function Views() {
  const page = useScopedTranslator('common');
  const sessions = useScopedTranslator('settings.sessions');
  const email = useScopedTranslator('settings.changeEmail');
  const log = useScopedTranslator('accountPages.securityLog');
  return (
    <>
      <p>{page('cancel')}</p>
      <p>{sessions('deviceCount', { count: 1 })}</p>
      <p>
        {email.rich('current', {
          tags: { strong: (address) => <strong>{address}</strong> },
          values: { email: '<strong>a</strong>@b.example' },
        })}
      </p>
      <p>{log.rich('notice', { tags: { sessionsLink: (words) => <a href="/a">{words}</a> } })}</p>
    </>
  );
}

test('the views of the account centre find its texts and those of every page', async () => {
  choose('en');
  const { container } = await render(
    <LocaleProvider>
      <AccountCenterIntlProvider>
        <Views />
      </AccountCenterIntlProvider>
    </LocaleProvider>,
  );
  const texts = () => [...container.querySelectorAll('p')].map((line) => line.textContent);
  // Written like a tag: the tags of a text are found before its values are put in, so this has to
  // come out as plain words.
  const address = '<strong>a</strong>@b.example';
  expect(texts()).toEqual([
    'Cancel',
    '1 device signed in',
    `Current email: ${address}`,
    'Unexpected activity? Change your password and sign out all other devices on the Devices page.',
  ]);
  // Were the value read as markup, its angle brackets would be missing here.
  expect(container.querySelector('strong')?.textContent).toBe(address);
  expect(container.querySelector('a')?.textContent).toBe('Devices');
  expect(accountCenterMessages().accountPages.retry).toBe('Retry');
  choose('zh');
  // Polled, because React draws the views anew some time after the choice.
  await expect.poll(texts).toContain('已登录 1 台设备');
});
