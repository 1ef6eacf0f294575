/*
 * Checks that the text after `?` counts for nothing, and that `/api/experiments` fails without the
 * slash that ends its prefix.
 */
import { expect, test } from 'vitest';
import { serviceScopedPath } from './service-paths.ts';

test.each([
  ['/api/publish?a=/b', true],
  ['/api/publish/scope', true],
  ['/api/experiments/7/stop', true],
  ['/api/models?refresh=1', true],
  ['/api/experiments', false],
  ['/api/vontrel', false],
  ['/api/runs/7', false],
  ['/api/settings?next=/api/publish', false],
])('%s acts for the account: %s', (path, expected) => {
  expect(serviceScopedPath(path)).toBe(expected);
});
