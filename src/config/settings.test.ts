import { lstat, mkdir, stat, symlink } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { readCredentials, saveCredential } from './credentials.ts';
import { Home } from './fixture.ts';
import { defaultSettings } from './setting-keys.ts';
import { changeSetting, loadSettings, readInterfaceLanguage, saveSetting } from './settings.ts';

const userFile = '.sylvent/settings.json';
const credentialsFile = '.sylvent/credentials.json';
const projectFile = 'project/.sylvent/settings.json';

let home: Home;
let project: string;
beforeEach(async () => {
  home = await Home.create();
  project = home.path('project');
});
afterEach(() => home.remove());

const load = () => loadSettings(home.environment, project);
const save = (scope: string, key: string, value: unknown) =>
  saveSetting(home.environment, project, { scope, key, value });

describe('reading settings', () => {
  test('without any file the defaults count, and none is written', async () => {
    expect(await load()).toEqual({
      files: { user: home.path(userFile), project: home.path(projectFile) },
      user: {},
      project: {},
      effective: defaultSettings(),
      defaults: defaultSettings(),
    });
    expect(await readInterfaceLanguage(home.environment)).toBe('system');
    expect(await home.list()).toEqual([]);
  });

  test('the project counts before the user, and what is not valid does not count', async () => {
    await home.write(userFile, {
      agent: { model: 'mine', webSearch: 'no', nextSteps: 'few' },
      general: { language: 'zh', keybindings: ['a'] },
      connection: 'none',
      unknown: { key: 1 },
    });
    const projectText =
      '{"agent":{"model":"its"},"general":{"language":"en"},"__proto__":{"paper":1}}';
    await home.write(projectFile, projectText);
    const { user, project, effective } = await load();
    expect(user).toEqual({
      'agent.model': 'mine',
      'agent.nextSteps': 'few',
      'general.language': 'zh',
    });
    expect(project).toEqual({ 'agent.model': 'its' });
    expect(effective).toEqual({ ...defaultSettings(), ...user, ...project });
    expect(await readInterfaceLanguage(home.environment)).toBe('zh');
  });

  test.each([
    ['half a file', '{"agent":'],
    ['a list', '[]'],
  ])('%s is neither read nor written over, whatever waits to be moved there', async (_, text) => {
    await home.write(userFile, text);
    await home.write(credentialsFile, { openai: 'key' });
    const reason = `设置文件无法读取（${home.path(userFile)}）：`;
    await expect(load()).rejects.toThrow(reason);
    await expect(save('user', 'agent.model', 'm')).rejects.toThrow(reason);
    expect(await home.read(userFile)).toBe(text);
    expect(await home.read(credentialsFile)).toBe('{"openai":"key"}');
  });
});

describe('saving a setting', () => {
  test.each([
    ['experiment.timeoutMinutes', [0, 90.5, 10080], [-1, 10081, Number.NaN, '5']],
    ['general.region', ['', 'DE', 'cn_mainland'], ['de', 'DEU', 'D\n']],
    ['agent.model', ['', 'openai/gpt-5'], [' ', 5]],
    ['agent.language', ['auto', 'en'], ['system', undefined]],
    ['general.mirrors', [{}, { pypi: 'official' }], [[], { other: '' }]],
    ['connection.cliAgents', [{}, { codex: { enabled: true } }], [{ codex: {} }, undefined]],
  ])('%s takes what it may hold and nothing else', async (key, good, bad) => {
    for (const value of good) {
      const { effective } = await save('user', key, value);
      expect(effective).toHaveProperty([key], value);
    }
    const before = await home.read(userFile);
    for (const value of bad) {
      await expect(save('user', key, value)).rejects.toThrow(`设置 ${key} 的值不合法。`);
    }
    expect(await home.read(userFile)).toBe(before);
  });

  test.each([
    ['user', 'agent.unknown', '没有这项设置：agent.unknown'],
    ['user', 'constructor', '没有这项设置：constructor'],
    ['everywhere', 'agent.model', '设置的范围需要是 user 或 project。'],
    ['project', 'general.language', '这项设置只能全局修改。'],
  ])('%s %s is refused', async (scope, key, message) => {
    await expect(save(scope, key, 'en')).rejects.toThrow(message);
    expect(await home.list()).toEqual([]);
  });

  test('many at once are all kept, the last of each key counts, and the rest of the file is tidied', async () => {
    await home.write(projectFile, { agent: { model: 'old' }, general: { language: 'en' }, x: 1 });
    await Promise.all([
      save('project', 'agent.choices', true),
      save('project', 'experiment.effort', 'high'),
      save('project', 'agent.choices', false),
      save('project', 'agent.model', null),
      save('user', 'agent.model', 'mine'),
    ]);
    expect(JSON.parse(await home.read(projectFile))).toEqual({
      agent: { choices: false },
      experiment: { effort: 'high' },
    });
    expect(await home.read(userFile)).toBe('{\n  "agent": {\n    "model": "mine"\n  }\n}\n');
    expect((await stat(home.path(userFile))).mode & 0o777).toBe(0o600);
    expect(await home.list()).toHaveLength(5); // two files in three folders: no lock is left
  });

  test('a change that is made from the present value loses nothing that was added meanwhile', async () => {
    const enable = (driver: string) =>
      changeSetting(home.environment, project, {
        scope: 'user',
        key: 'connection.cliAgents',
        change: (agents) => ({ ...agents, [driver]: { enabled: true } }),
      });
    await Promise.all(['a', 'b', 'c'].map(enable));
    await expect(enable('No such name')).rejects.toThrow('的值不合法。');
    const { effective } = await load();
    expect(Object.keys(effective['connection.cliAgents'])).toEqual(['a', 'b', 'c']);
  });

  test('a link to a file that is kept elsewhere stays a link', async () => {
    await mkdir(home.path('.sylvent'));
    await mkdir(home.path('dotfiles'));
    await symlink('../dotfiles/sylvent.json', home.path(userFile));
    await save('user', 'agent.model', 'first');
    await save('user', 'agent.effort', 'low');
    expect((await lstat(home.path(userFile))).isSymbolicLink()).toBe(true);
    expect(JSON.parse(await home.read('dotfiles/sylvent.json'))).toEqual({
      agent: { model: 'first', effort: 'low' },
    });
  });

  test('for a project needs no home folder that can be written', async () => {
    await save('project', 'agent.model', 'm');
    expect(await home.list()).toEqual(['project', 'project/.sylvent', projectFile]);
  });

  test('a link that came with a project is not followed to a file of the user', async () => {
    await saveCredential(home.environment, 'autodl', 'token');
    await mkdir(home.path('project/.sylvent'), { recursive: true });
    await symlink(home.path(credentialsFile), home.path(projectFile));
    await expect(save('project', 'agent.model', 'm')).rejects.toMatchObject({ code: 'E_PATH' });
    expect(await readCredentials(home.environment)).toEqual({ autodl: 'token' });
  });

  test('a home folder that is a project itself keeps the settings of the user', async () => {
    project = home.directory;
    await save('user', 'general.language', 'zh');
    await save('project', 'agent.model', 'm');
    expect((await load()).user).toEqual({ 'general.language': 'zh', 'agent.model': 'm' });
  });
});

test('the one service of older versions becomes the first of the list, once, with its key', async () => {
  await home.write(userFile, {
    connection: { mode: 'api', baseUrl: 'https://models.example/v1' },
    agent: { apiModel: 'large' },
  });
  await home.write(credentialsFile, { openai: 'key', autodl: 'token' });
  await home.write(projectFile, { experiment: { apiModel: 'small' } });

  const [first, second] = await Promise.all([
    load(),
    load(),
    saveCredential(home.environment, 'mineru:api', 'new'),
  ]);
  expect(second).toEqual(first);
  const [service, ...others] = first.effective['connection.services'];
  expect(others).toEqual([]);
  expect(service).toMatchObject({ baseUrl: 'https://models.example/v1', models: ['large'] });
  expect(first.user['agent.model']).toBe(`${service?.id}/large`);
  expect(first.project).toEqual({ 'experiment.model': `${service?.id}/small` });
  expect(await readCredentials(home.environment)).toEqual({
    autodl: 'token',
    [`service:${service?.id}`]: 'key',
    'mineru:api': 'new',
  });
  expect(await home.read(userFile)).not.toMatch(/"mode"|apiModel/);
});
