/*
 * Plans runs in a home made anew for each test and looks at the invocation and the environment
 * that come out; the planned program itself is not started. The tests cover who searches the web,
 * what the servers of tools are told and which model is taken when none is given.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AgentOptions } from '#agent/agent-run';
import { packagedCodexVersion } from '#agent/codex/program';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { planRun } from './plan-run.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

/**
 * The environment carries two values of the host, by which the tests see what gets through to the
 * program. `options` come last and replace the defaults.
 */
function plan(options: Partial<AgentOptions>) {
  const { path, environment } = home;
  return planRun({
    workspace: path('project'),
    directory: path('run'),
    prompt: 'Go',
    environment: { ...environment, SYLVENT_CANVAS_TOKEN: 'of the host', SECRET: 'of the host' },
    ...options,
  });
}

const canvas = { script: '/canvas.js', url: 'http://127.0.0.1:1', token: 'of the turn' };

test.each<[string, Partial<AgentOptions>, object, string]>([
  ["the model's service searches", {}, { webSearch: true, webTools: ['read_page'] }, 'read'],
  [
    'the host searches',
    { connection: { search: 'host' } },
    { webSearch: false, webTools: ['search_web', 'read_page'] },
    'search',
  ],
  ['nobody searches', { webSearch: false }, { webSearch: false }, ''],
])('the tools for the web when %s', async (_, options, invocation, web) => {
  // Without a canvas there would be no `webTools` and no value in SYLVENT_WEB, whoever searches.
  const planned = await plan({ ...options, canvas });
  expect(planned.invocation).toMatchObject(invocation);
  // toMatchObject accepts additional keys, so the last case needs this check that `webTools` is
  // missing altogether.
  expect('webTools' in planned.invocation).toBe('webTools' in invocation);
  expect(planned.program.env.SYLVENT_WEB).toBe(web);
});

test('the servers of tools hear of their turn alone', async () => {
  const { env } = (await plan({ canvas: { ...canvas, manuscript: true, hasBrowser: false } }))
    .program;
  // A tool switched off gives '0' and one left open gives '', as with SSH. The token for compute
  // is there although no compute was given.
  expect(env).toMatchObject({
    SYLVENT_CANVAS_TOKEN: 'of the turn',
    SYLVENT_CANVAS_MANUSCRIPT: '1',
    SYLVENT_CANVAS_TEMPORARY: '',
    SYLVENT_CANVAS_BROWSER: '0',
    SYLVENT_CANVAS_SSH: '',
    SYLVENT_COMPUTE_TOKEN: '',
  });
  expect(env.SECRET).toBeUndefined();
  // Even without a canvas the host's own token does not get through, because an empty one replaces
  // it.
  expect((await plan({})).program.env.SYLVENT_CANVAS_TOKEN).toBe('');
});

test('who is signed in with ChatGPT gets the default model of the account', async () => {
  // No cache has been written yet, so no default is found and the invocation has no model.
  expect((await plan({})).invocation.model).toBeUndefined();
  // 'second' stands first in the list, so the test fails if the position decides and not the lower
  // priority number.
  const cache = {
    models: [
      { slug: 'second', priority: 2 },
      { slug: 'first', priority: 1 },
    ],
    fetched_at: new Date(), // an old one would be fetched again meanwhile
    client_version: packagedCodexVersion,
  };
  await mkdir(home.path('codex'), { recursive: true });
  await writeFile(home.path('codex/models_cache.json'), JSON.stringify(cache));
  expect((await plan({})).invocation.model).toBe('first');
});
