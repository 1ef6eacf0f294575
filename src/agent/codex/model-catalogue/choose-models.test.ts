/*
 * Checks which source chooseModels prefers and what it hands back to be kept, by comparing the
 * whole result. Small builders turn a string such as `abc` into three models and wrap them as one
 * source, and `choose` fills in what a case leaves out: nothing fetched, no caches, and a
 * signed-in account.
 */
import { describe, expect, test } from 'vitest';
import { toCatalogModel } from './catalog-model.ts';
import { chooseModels, type Sources } from './choose-models.ts';

/**
 * The ages in the first table count back from here: 30 seconds lies within the minute in which a
 * shorter Codex cache wins, 120 seconds lies beyond it.
 */
const now = Date.now();
/** One model for each letter. */
const models = (slugs: string) =>
  [...slugs].map((slug) => toCatalogModel({ slug, isDefault: false }));
const fetched = (slugs: string, state = {}) => ({
  fetched: { models: models(slugs), remoteFailed: false, authExpired: false, ...state },
});
const cached = (slugs: string, fetchedAt: number) => ({
  cached: { models: models(slugs), fetchedAt, clientVersion: null, rawModels: [] },
});
const kept = (slugs: string, fetchedAt: number) => ({
  kept: { models: models(slugs), fetchedAt, fresh: false, authExpired: false },
});
const failed = { remoteFailed: true };
const expired = { remoteFailed: true, authExpired: true };

const choose = (sources: Partial<Sources>) =>
  chooseModels({ ...fetched(''), cached: null, kept: null, isSignedIn: true, ...sources });

describe('the models of an account', () => {
  test.each([
    ['those that its service has', { ...fetched('abc'), ...cached('ab', now - 120_000) }, 'abc'],
    [
      'those of them that Codex just cached',
      { ...fetched('abc'), ...cached('ab', now - 30_000) },
      'ab',
    ],
  ])('are %s', (_, sources, slugs) => {
    // One state serves twice, because a list that the service confirmed is both shown and kept.
    const state = { models: models(slugs), authExpired: false };
    const probe = { ...state, fromCache: false, remoteFailed: false };
    expect(choose(sources)).toEqual({ probe, news: state });
  });

  // The times 1 and 2 matter only relative to each other. At equal times the list of Codex is
  // shown, but it is not newer and so is no news. In the last case no failure is reported: being
  // signed in without a Codex cache is what makes it one.
  test.each([
    [
      'the newer ones of Codex',
      { ...fetched('x', failed), ...cached('a', 2), ...kept('b', 1) },
      'a',
      { models: models('a'), fetchedAt: 2, authExpired: false },
    ],
    [
      'the newer ones of Sylvent',
      { ...fetched('', expired), ...cached('a', 1), ...kept('b', 2) },
      'b',
      { authExpired: true },
    ],
    [
      'those that both know',
      { ...fetched('x', failed), ...cached('a', 1), ...kept('b', 1) },
      'a',
      { authExpired: false },
    ],
    [
      'not those that every Codex knows',
      { ...fetched('x'), ...kept('b', 1) },
      'b',
      { authExpired: false },
    ],
  ])('are %s when the service says nothing', (_, sources, slugs, news) => {
    const { authExpired } = sources.fetched;
    const probe = { models: models(slugs), fromCache: true, remoteFailed: true, authExpired };
    expect(choose(sources)).toEqual({ probe, news });
  });

  // No news is expected, since there is neither a list to keep nor an expired sign-in to note.
  test('are uncertain when nothing is known of them', () => {
    expect(choose(fetched('x'))).toEqual({
      probe: { ...fetched('x', failed).fetched, fromCache: false },
    });
  });
});
