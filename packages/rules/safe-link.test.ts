import { expect, test } from 'vitest';
import { isWebLink } from './safe-link.ts';

test.each([
  ['https://example.org', true],
  ['HTTP://example.org', true],
  ['javascript:alert("https://example.org")', false],
  ['file:///etc/passwd', false],
  ['//example.org', false],
])('%s may become a link: %s', (address, isSafe) => {
  expect(isWebLink(address)).toBe(isSafe);
});
