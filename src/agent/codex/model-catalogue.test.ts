/*
 * Checks the model list from its sources: the cache file of Codex, a program that is asked over
 * lines of JSON, and both together for a signed-in account. The first suite writes the cache by
 * hand, the second puts a script in the place of Codex, and the third runs the real one against a
 * local `ModelService`. Every test has a home of its own, so no cache is carried over.
 */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { chatgptModels, signInToChatgpt } from '#stand-ins/chatgpt-account';
import { ModelService } from '#stand-ins/model-service';
import { isAlive } from '#system/process-identity';
import { runProgram } from '#system/run-program';
import {
  fetchModelsFromCodex,
  prepareModelCatalogArgs,
  probeCodexModels,
  readCachedModels,
} from './model-catalogue.ts';
import { cliCommand } from './program.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

/**
 * Strings are written as they are, which allows scripts and broken JSON; other content is turned
 * into JSON. Returns the full path.
 */
async function write(name: string, content: unknown): Promise<string> {
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  await mkdir(dirname(home.path(name)), { recursive: true });
  await writeFile(home.path(name), text);
  return home.path(name);
}

const slugs = (models: readonly { readonly slug: string }[]) => models.map(({ slug }) => slug);

describe('what Codex has cached', () => {
  test('is offered by importance, without what is hidden or could not be asked for', async () => {
    // Hidden entries, `null` and a slug that would be read as an option have to go. `last` and
    // `very-last` have no priority, so they follow the others in the order of the file.
    const models = [
      { slug: 'last', display_name: '', supported_reasoning_levels: 'all' },
      { slug: 'second', priority: 2, defaultReasoningEffort: 'low' },
      { slug: 'secret', priority: 0, visibility: 'hide' },
      { slug: 'nowhere', priority: 0, visibility: 'none' },
      { slug: '--config', priority: 0 },
      null,
      {
        slug: 'first',
        display_name: 'The first',
        description: 'For everything',
        priority: 1,
        supported_reasoning_levels: [
          { effort: 'low' },
          { reasoningEffort: 'high' },
          { effort: 5 },
          null,
        ],
        default_reasoning_level: 'high',
      },
      { slug: 'very-last' },
    ];
    // Finer than a `Date` can hold: the fraction .945212694 is expected back as .945.
    const fetched_at = '2026-12-31T09:21:25.945212694Z';
    await write('codex/models_cache.json', { fetched_at, client_version: '0.177.4', models });
    // What a model gets when the cache says nothing usable: `efforts` is null for `last`, whose
    // levels are no list.
    const plain = { description: '', efforts: null, defaultEffort: null, isDefault: false };
    // The first model by priority becomes the default. Both spellings of an effort count, while
    // `5` and `null` are dropped. `rawModels` keeps the entries untouched, the hidden ones too.
    expect(await readCachedModels(home.environment)).toEqual({
      models: [
        {
          slug: 'first',
          name: 'The first',
          description: 'For everything',
          efforts: ['low', 'high'],
          defaultEffort: 'high',
          isDefault: true,
        },
        { ...plain, slug: 'second', name: 'second', defaultEffort: 'low' },
        { ...plain, slug: 'last', name: 'last' },
        { ...plain, slug: 'very-last', name: 'very-last' },
      ],
      fetchedAt: Date.parse('2026-12-31T09:21:25.945Z'),
      clientVersion: '0.177.4',
      rawModels: models,
    });
  });

  test.each([
    ['half a file', '{"models": [{"slug"'],
    ['no list', { models: { slug: 'a' } }],
    ['nothing to choose from', { models: [{ slug: 'a', visibility: 'hide' }, { slug: '-a' }] }],
  ])('is nothing when there is %s', async (_, content) => {
    await write('codex/models_cache.json', content);
    // The last case can be parsed, yet a list with nothing left to offer also gives null, not an
    // empty list.
    expect(await readCachedModels(home.environment)).toBeNull();
  });
});

describe('a program in the place of Codex', () => {
  async function place(script: string) {
    const file = await write('program', script);
    // The file is started as a program, so it needs the right to be executed.
    await chmod(file, 0o755);
    return { ...home.environment, SYLVENT_CODEX: file };
  }
  /** It gives its answers in turn and notes what it was asked. */
  const placeAnswers = (answers: Readonly<Record<string, readonly object[]>>) =>
    place(`#!/usr/bin/env node
const answers = ${JSON.stringify({ initialize: [{ result: {} }], ...answers })};
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  require('node:fs').appendFileSync(__filename + '.log', line + '\\n');
  const { id, method } = JSON.parse(line);
  const answer = answers[method]?.shift();
  console.log('This is for people');
  console.log(JSON.stringify({ id: id + 1, result: {} }));
  if (answer) console.log(JSON.stringify({ id, ...answer }));
});
`);
  const page = (models: readonly object[], nextCursor?: string) => ({
    result: { data: models, nextCursor },
  });

  test('is asked for page after page', async () => {
    // Before an answer the script prints a plain line and a result with the wrong id, and both
    // must be passed over. The failed `getAuthStatus` must not keep the models from being listed.
    const environment = await placeAnswers({
      getAuthStatus: [{ error: { message: 'Not signed in' } }],
      'model/list': [
        page(
          [{ model: 'a' }, { model: 'b', isDefault: true }, { model: 'c', hidden: true }],
          'next',
        ),
        page([{ model: '-d' }, { model: 'a', displayName: 'A', supportedReasoningEfforts: [] }]),
      ],
    });
    const plain = { description: '', efforts: null, defaultEffort: null, isDefault: false };
    // `a` is on both pages: it keeps its first place but takes the name and efforts of the second.
    // Its empty list stays a list instead of becoming null. The hidden `c` and the option-like
    // `-d` are gone.
    expect(await fetchModelsFromCodex(environment, { refreshToken: true })).toEqual({
      models: [
        { ...plain, slug: 'a', name: 'A', efforts: [] },
        { ...plain, slug: 'b', name: 'b', isDefault: true },
      ],
      remoteFailed: false,
      authExpired: false,
    });
    const log = await readFile(home.path('program.log'), 'utf8');
    const questions = log
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
    // The first question, `initialize`, is skipped. The cursor of the first page has to come back
    // in the request for the second.
    expect(questions.slice(1)).toEqual([
      { method: 'initialized' },
      { id: 1, method: 'getAuthStatus', params: { includeToken: false, refreshToken: true } },
      { id: 2, method: 'model/list', params: { includeHidden: false } },
      { id: 3, method: 'model/list', params: { includeHidden: false, cursor: 'next' } },
    ]);
  });

  // A cursor that comes twice would have the pages asked for without end. The model `a` from the
  // first page is then given up as well.
  test.each([
    ['refuses to begin', { initialize: [{ error: {} }] }],
    ['sends the same page again', { 'model/list': [page([{ model: 'a' }], 'x'), page([], 'x')] }],
    ['sends no list', { 'model/list': [{ result: { data: 'a' } }] }],
  ])('has no models when it %s', async (_, answers) => {
    const fetched = await fetchModelsFromCodex(await placeAnswers(answers));
    // A program that breaks the protocol does not count as a failure of the remote service.
    expect(fetched).toEqual({ models: [], remoteFailed: false, authExpired: false });
  });

  test.each([
    ['all is well', 'INFO codex: models are up to date', false, false],
    [
      'there is no network',
      'ERROR failed to refresh available models: Connection failed',
      true,
      false,
    ],
    [
      'the sign-in cannot be renewed now',
      'WARN failed to refresh token: error sending request',
      true,
      false,
    ],
    [
      'the sign-in service is down',
      'ERROR Failed to refresh token status=503 Service Unavailable',
      true,
      false,
    ],
    ['the sign-in is refused', 'ERROR Failed to refresh token status=401 Unauthorized', true, true],
  ])('says in its log that %s', async (_, log, remoteFailed, authExpired) => {
    // The script waits for one question, writes its log to standard error and ends without an
    // answer. Of these logs, just the one with status 401 means that the sign-in has expired; 503
    // is a failure that may pass.
    const environment = await place(`#!/bin/sh\nread question\necho '${log}' >&2`);
    expect(await fetchModelsFromCodex(environment)).toEqual({
      models: [],
      remoteFailed,
      authExpired,
    });
  });

  test('is ended when it does not answer', async () => {
    // `exec` puts `sleep` in the place of the shell under the same process id, so the noted id is
    // that of the process that must be ended.
    const environment = await place('#!/bin/sh\necho $$ > "$0.pid"\nexec sleep 60');
    const fetched = await fetchModelsFromCodex(environment, { timeoutMs: 1000 });
    expect(fetched).toEqual({ models: [], remoteFailed: true, authExpired: false });
    const pid = Number(await readFile(home.path('program.pid'), 'utf8'));
    // Polled, because the process may take a moment to disappear after the result is there.
    await expect.poll(() => isAlive(pid)).toBe(false);
  });
});

describe('the models of a signed-in account', () => {
  let service: ModelService;
  beforeEach(async () => {
    service = await ModelService.start();
    service.models = chatgptModels('ours-1', 'ours-2');
    // Comes after the start of the service, which it needs for signing in.
    await signInToChatgpt(home, service);
  });
  afterEach(() => service.stop());

  const probe = () => probeCodexModels(home.environment, { cacheKey: 'chatgpt' });
  // Changes fields of the file that an earlier `probe` left; without that file, reading fails.
  const changeCache = async (change: object) => {
    const cache = JSON.parse(await readFile(home.path('codex/models_cache.json'), 'utf8'));
    await write('codex/models_cache.json', { ...cache, ...change });
  };

  /** What a Codex that is started with these arguments knows. */
  const listKnown = async (args: readonly string[]) => {
    // An empty environment names no other program, so this is the real Codex. `CODEX_HOME` points
    // it to the home of the test.
    const { command, prefix } = cliCommand({});
    const env = { ...home.environment, CODEX_HOME: home.path('codex') };
    const list = await runProgram(command, [...prefix, 'debug', 'models', ...args], { env });
    return slugs(JSON.parse(list.toString()).models);
  };

  test('stay known when the service cannot be reached any more', async () => {
    const found = await probe();
    expect(slugs(found.models)).toEqual(['ours-1', 'ours-2']);
    expect(found).toMatchObject({ fromCache: false, remoteFailed: false, authExpired: false });

    delete service.models;
    // Makes the cache look old, so that Codex asks the service again, which no longer has a list
    // to give.
    await changeCache({ fetched_at: '2026-01-01T00:00:00Z' });
    // The same models as before, now from the cache and with the failure reported beside them.
    expect(await probe()).toEqual({ ...found, fromCache: true, remoteFailed: true });
  });

  test('are told to each Codex that starts for them', async () => {
    const prepare = (connection: { service?: string } | null, variables = {}) =>
      prepareModelCatalogArgs({ ...home.environment, ...variables }, connection);
    // Nothing has been probed yet, so there is nothing to tell.
    expect(await prepare(null)).toEqual([]);
    await probe();
    // From here on the names cannot come fresh from the service.
    delete service.models;
    expect(await listKnown(await prepare(null))).toEqual(['ours-1', 'ours-2']);
    // The account's models are told neither for another service nor to a program named in
    // `SYLVENT_CODEX`.
    expect(await prepare({ service: 'deepseek' })).toEqual([]);
    expect(await prepare(null, { SYLVENT_CODEX: '/opt/codex' })).toEqual([]);
  });

  test('are found out again before a new version of Codex is told', async () => {
    await probe();
    // Stands for a cache from another version of Codex, whose entries may have a form that the
    // present one cannot read.
    await changeCache({ client_version: '0.1.0', models: [{ slug: 'of-another-form' }] });
    const prepare = () => prepareModelCatalogArgs(home.environment, { service: 'chatgpt' });
    // The first call does not wait: it gives no arguments while the models are found out again.
    // Later calls are polled until the new list is there.
    expect(await prepare()).toEqual([]);
    await expect.poll(prepare, { timeout: 10_000 }).not.toEqual([]);
    expect(await listKnown(await prepare())).toEqual(['ours-1', 'ours-2']);
  });
});
