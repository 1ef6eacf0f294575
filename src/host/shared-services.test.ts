/*
 * Checks what the open projects share: which of them looks for new models, who hears of a new
 * sign-in, and how everything is closed. Each test calls `create`, which leaves its result in
 * `shared` for `afterEach` to close. Fakes made with `notes` write their name into `steps`, so one
 * comparison shows both what was called and in which order.
 */
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { CatalogNotice } from '#models/catalog-services';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import type { HostServices } from './services.ts';
import { createSharedHostServices, type SharedHostServices } from './shared-services.ts';

let home: AgentHome;
let shared: SharedHostServices;
let steps: string[];
beforeEach(async () => {
  home = await createAgentHome();
  steps = [];
});
afterEach(async () => {
  // Fake timers would otherwise outlast their test, and anything in closing that waits for a timer
  // would hang.
  vi.useRealTimers();
  await shared.close().catch(() => {}); // some tests let it fail
  await home.remove();
});

function create(variables: Record<string, string> = {}, services: Partial<HostServices> = {}) {
  shared = createSharedHostServices({
    environment: { ...home.environment, ...variables },
    services,
  });
  return shared;
}

/**
 * The step is noted before the promise is returned, so a test may look at `steps` right after a
 * call that nobody awaits.
 */
const notes = (step: string) => async () => {
  steps.push(step);
};

describe('looking for new models', () => {
  // The number is how many timers run while two refreshers are registered: 3 in all, not 3 for
  // each. The second round shows that looking starts again after the last one has left.
  test.each([
    ['begins with the first project', {}, 3],
    ['is left to those who chose their own Codex', { SYLVENT_CODEX: 'codex' }, 0],
    [
      'can be wanted all the same',
      { SYLVENT_CODEX: 'c', SYLVENT_ENABLE_MODEL_AUTO_REFRESH: '1' },
      3,
    ],
    ['can be switched off', { SYLVENT_DISABLE_MODEL_AUTO_REFRESH: '1' }, 0],
  ])('%s', (_, variables, timers) => {
    vi.useFakeTimers();
    const { registerModelRefresher } = create(variables);
    for (const _ of ['opened', 'opened again']) {
      const ends = [registerModelRefresher(notes('a')), registerModelRefresher(notes('b'))];
      expect(vi.getTimerCount()).toBe(timers);
      for (const end of ends) end();
      expect(vi.getTimerCount()).toBe(0);
    }
  });

  test('is the task of the project that has been open longest', async () => {
    const { registerModelRefresher, checkAndRunAutoDetect } = create();
    const end = registerModelRefresher(async () => {
      steps.push('first');
      // Must return while the outer look is still under way; waiting for that one here would never
      // end.
      await checkAndRunAutoDetect(); // one at a time
      throw new Error('No network');
    });
    registerModelRefresher(notes('second'));
    await Promise.all([checkAndRunAutoDetect(), checkAndRunAutoDetect()]);
    await checkAndRunAutoDetect();
    end();
    await checkAndRunAutoDetect();
    // The two calls at once give one 'first', the third call gives another although the look
    // before it failed, and after `end()` the turn passes to 'second'.
    expect(steps).toEqual(['first', 'first', 'second']);
  });
});

describe('every project hears', () => {
  const hear = () => {
    const notices: CatalogNotice[] = [];
    // Subscribed ahead of the good listener, to show that a failure does not keep the news from
    // those after it.
    shared.subscribeModelCatalog(() => {
      throw new Error('This one fails');
    });
    shared.subscribeModelCatalog((notice) => notices.push(notice));
    return notices;
  };

  test('that another account has signed in', async () => {
    const platform = { changed: notes('platform'), close: notes('') };
    create({}, { platform: platform as never, pluginCatalog: { invalidate: notes('plugins') } });
    // Set only after `create`, so the news has to look up the executor when it arrives.
    shared.remoteExecutor = { refresh: notes('executor'), view: never, stop: notes('') };
    const notices = hear();
    shared.vontrel.notifyAccount();
    expect(notices).toEqual([{}]);
    expect(steps).toEqual(['plugins', 'platform', 'executor']);
  });

  test('that somebody has signed in to ChatGPT, whose models are other ones', async () => {
    await writeFile(home.path('codex.js'), '');
    await mkdir(home.path('codex'));
    await writeFile(home.path('codex/models_cache.json'), '{}');
    create({ SYLVENT_CODEX: home.path('codex.js') });
    const notices = hear();
    await shared.login.start();
    // The notice may come after `start()` has resolved, hence the polling. The cached models are
    // forgotten before the notice is sent, so their file needs no further wait.
    await expect.poll(() => notices, { timeout: 20_000 }).toEqual([{ freshLogin: true }]);
    expect(existsSync(home.path('codex/models_cache.json'))).toBe(false);
  });
});

test('everything is closed once, also after something that cannot be', async () => {
  // Some services end with `close` and others with `stop`; either one notes the same name.
  const closes = (name: string) => ({ close: notes(name), stop: notes(name) });
  create(
    {},
    {
      platform: closes('platform') as never,
      agentHistory: { close: () => Promise.reject(new Error('It hangs')) },
      cloudProjects: closes('cloud') as never,
      featurePacks: closes('latex'),
      speechPack: closes('speech'),
    },
  );
  shared.remoteExecutor = { ...closes('executor'), refresh: notes(''), view: never };
  const closing = [shared.close(), shared.close()];
  await expect(Promise.all(closing)).rejects.toThrow('It hangs');
  // `agentHistory` fails between 'cloud' and 'latex', yet the steps after it still run, and both
  // callers get the error. Each name appears once although `close` was called twice.
  expect(steps).toEqual(['executor', 'platform', 'cloud', 'latex', 'speech']);
  expect(shared.vontrel.contexts.signal.aborted).toBe(true);
});

const never = () => {
  throw new Error('Nobody asks for this');
};
