/*
 * Covers two ways of keeping computed answers: values that are dropped when something they were
 * computed from changes, and computations that start again until what they read has been fetched.
 * Both groups record each computation or fetch in an array, so that they can assert how often work
 * was done as well as what came out.
 */
import { describe, expect, test } from 'vitest';
import { Derived } from './derived.ts';
import { Fetched, mapFetched, whenFetched } from './fetched.ts';

describe('a derived value', () => {
  /** Sums `a` and `b`, and doubles the sum; tells what it computed. */
  function sums() {
    const sources = new Map([
      ['a', 1],
      ['b', 2],
      ['c', 3],
    ]);
    const derived = new Derived();
    const computed: string[] = [];
    // The source has to be noted while the computation runs, or a later change would not reach the
    // value.
    const read = (name: string) => {
      derived.use(name);
      return sources.get(name) as number;
    };
    // The key is pushed inside the callback, so `computed` lists real computations and leaves out
    // answers that were kept.
    const compute = (key: string, make: () => number) =>
      derived.get(key, () => {
        computed.push(key);
        return make();
      });
    const sum = () => compute('sum', () => read('a') + read('b'));
    const double = () => compute('double', () => 2 * sum());
    const change = (name: string, value: number) => {
      sources.set(name, value);
      derived.change([name]);
    };
    return { double, sum, change, computed };
  }

  test('is computed once, and again only after something in it changed', () => {
    const { double, change, computed } = sums();
    expect([double(), double()]).toEqual([6, 6]);
    // Nothing read 'c', so both values stay and `computed` below still holds one entry for each.
    change('c', 0);
    expect(double()).toBe(6);
    expect(computed).toEqual(['double', 'sum']);
    // Dropping 'sum' in turn drops 'double', which used it: 2 * (1 + 5) = 12.
    change('b', 5);
    expect(double()).toBe(12);
  });

  test('that failed is computed again', () => {
    const derived = new Derived();
    // The value is stored only after `compute` returns, so a throw leaves nothing under 'x'.
    expect(() => derived.get('x', () => JSON.parse('{'))).toThrow(SyntaxError);
    expect(derived.get('x', () => 1)).toBe(1);
  });
});

describe('a computation over what lies on disk', () => {
  test('starts again until everything is there, and fetches each thing once', async () => {
    const asked: string[] = [];
    let running = 0;
    let most = 0;
    const sizes = new Fetched(
      async (name) => {
        asked.push(name);
        // Counted before the first wait, so `most` ends as the highest number of fetches under way
        // together.
        most = Math.max(most, ++running);
        await Promise.resolve();
        running--;
        return name.length;
      },
      { limit: 2 },
    );
    // The first pass throws at each name before it reaches 'd', so 'd' is asked for last, and once
    // for all three items. The sums are 1 + 1, 2 + 1 and 3 + 1.
    const total = () => mapFetched(['a', 'bb', 'ccc'], (name) => sizes.get(name) + sizes.get('d'));
    const both = await Promise.all([whenFetched(total), whenFetched(total)]);
    expect(both).toEqual([
      [2, 3, 4],
      [2, 3, 4],
    ]);
    expect(asked).toEqual(['a', 'bb', 'ccc', 'd']);
    expect(most).toBe(2);
  });

  test('fails as the fetching did, and may be tried again', async () => {
    let attempt = 0;
    const once = new Fetched(
      async () => {
        if (attempt++ === 0) throw new Error('unplugged');
        return 1;
      },
      { limit: 1 },
    );
    await expect(whenFetched(() => once.get('x'))).rejects.toThrow('unplugged');
    expect(await whenFetched(() => once.get('x'))).toBe(1);
  });

  test('does not take an answer that was forgotten while it was on its way', async () => {
    const answers = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
    let asked = 0;
    const file = new Fetched(() => answers[asked++]?.promise as Promise<string>, { limit: 9 });
    const reading = whenFetched(() => file.get('x'));
    // The first fetch has already begun, since `whenFetched` runs up to its first wait at once.
    // Its answer 'old' is then dropped, and the restarted computation fetches again and gets
    // 'new'.
    file.forget('x');
    answers[0]?.resolve('old');
    answers[1]?.resolve('new');
    expect(await reading).toBe('new');
  });
});
