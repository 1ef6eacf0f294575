/*
 * Checks which author and which commit identity come out of an account and a site, including
 * missing slugs, missing names and names that git refuses.
 */
import { expect, test } from 'vitest';
import { cnIdentity } from '#rules/sites/sites';
import { researchIdentity } from './identity.ts';

// The second case shows that the port stays in the identifier but not in the mail address, which
// uses only the host name.
test.each([
  [
    'an official site',
    { name: '林', slug: 'lin' },
    cnIdentity,
    { author: { name: '林', identifier: 'lin' }, email: 'lin@users.noreply.sylvent.invalid' },
  ],
  [
    'another site',
    { name: '林', slug: 'lin' },
    'https://lab.invalid:8080',
    {
      author: { name: '林', identifier: 'https://lab.invalid:8080/lin' },
      email: 'lin@users.noreply.lab.invalid',
    },
  ],
  [
    'a site that gives no short names',
    { name: '林' },
    cnIdentity,
    { author: { name: '林' }, email: 'account@users.noreply.sylvent.invalid' },
  ],
])('a person who is signed in at %s', (_, account, site, { author, email }) => {
  expect(researchIdentity(account, site)).toEqual({ author, commits: { name: '林', email } });
});

test('a name that git refuses does not keep anybody from saving', () => {
  // Three dots hold no character that git would keep, so the slug stands in for the commits while
  // the author keeps the name.
  const identity = researchIdentity({ name: '...', slug: 'dots' }, cnIdentity);
  expect(identity).toMatchObject({ author: { name: '...' }, commits: { name: 'dots' } });
});

test('whoever is not signed in has no identity', () => {
  expect(researchIdentity(null, '')).toBeNull();
  // A slug alone does not count as signed in.
  expect(researchIdentity({ slug: 'lin' }, cnIdentity)).toBeNull();
});
