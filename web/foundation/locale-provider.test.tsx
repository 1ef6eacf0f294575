import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { currentLocale, setLanguagePreference, translate, translator } from './language.ts';
import {
  LocaleProvider,
  useLanguagePreference,
  useLocale,
  useTranslator,
} from './locale-provider.tsx';

function Labels() {
  const translate = useTranslator();
  return `${translate('common.cancel')} ${useLocale()} ${useLanguagePreference()}`;
}

const choose = (preference: string) => setLanguagePreference(preference, { persist: false });
afterEach(() => choose('system'));

test('a view speaks the language of the page, unless its own is fixed', async () => {
  choose('en');
  const views = await render(
    <>
      <p>
        <LocaleProvider>
          <Labels />
        </LocaleProvider>
      </p>
      <p>
        <LocaleProvider language="en">
          <Labels />
        </LocaleProvider>
      </p>
    </>,
  );
  const texts = () => [...views.container.querySelectorAll('p')].map((view) => view.textContent);
  expect(texts()).toEqual(['Cancel en en', 'Cancel en en']);
  choose('zh');
  await expect.poll(texts).toEqual(['取消 zh zh', 'Cancel en zh']);
  expect(document.documentElement.lang).toBe('zh-CN');
});

test('a text outside the views is in the language of the moment', () => {
  choose('zh');
  expect(translate('common.cancel')).toBe('取消');
  expect(translate('ui.cards', { v0: 1 }, { language: 'en' })).toBe('1 card');
  expect(translator('fr')('common.cancel')).toBe('取消');
  choose('en');
  expect([currentLocale(), translate('common.cancel')]).toEqual(['en', 'Cancel']);
});
