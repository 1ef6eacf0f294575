/*
 * Splits the tests into two projects: `host` runs in Vitest's default environment with longer time
 * limits, and `pages` runs in a headless Chromium at the path that `findProgram` gives. The
 * `.test.ts` files of `base`, `messages`, `rules` and `view` match both patterns, so they run in
 * both and must suit either.
 */
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findProgram } from './scripts/find-program.js';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'host',
          include: ['{packages,src,test}/**/*.test.ts'],
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
      {
        // found while the tests run, it would reload the page under them
        optimizeDeps: { include: ['vitest-browser-react'] },
        test: {
          name: 'pages',
          include: ['packages/{base,messages,rules,view}/**/*.test.ts', 'web/**/*.test.{ts,tsx}'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: findProgram('chromium') },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
