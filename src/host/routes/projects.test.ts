/*
 * Checks the list of known projects, forgetting one, the place where a folder picker starts, and
 * the refusal of cloud routes. The tests share one host, and its peerProjects option returns a map
 * that they change to play other windows.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';
import { rememberProject } from '#research/projects';

let host: TestHost;
/**
 * The host gets a function that returns this very map, so later changes to it are seen by the next
 * request.
 */
const peers = new Map<string, { open: boolean; busy: boolean }>();
beforeAll(async () => {
  host = await startHost({ peerProjects: () => peers });
});
afterAll(() => host.stop());

describe('the projects of a user', () => {
  test('are listed with what other windows do with them, and forgotten on demand', async () => {
    // The folder is never created, which is why the project is listed as missing.
    const old = join(host.home, 'old');
    await rememberProject(host.studio.environment, { directory: old, name: 'old' });
    // The added slash checks that the route normalizes the path before it compares it with the
    // known ones.
    const forget = () => host.ask('POST', '/api/projects/forget', { directory: `${old}/` });
    // Being busy has to be enough for a refusal, even though no window has the project open.
    peers.set(old, { open: false, busy: true });
    const shown = { directory: old, name: 'old', missing: true, open: false, busy: true };
    const own = { directory: host.directory };
    expect((await host.ask('GET', '/api/projects')).body).toMatchObject({
      current: host.directory,
      projects: [shown, own],
    });
    expect(await forget()).toMatchObject({
      status: 400,
      body: { error: '该项目正在打开或后台运行中，请先关闭后再移除。' },
    });
    // With no window left that uses it, the same request now succeeds, and the project that is
    // open remains.
    peers.clear();
    expect((await forget()).body).toMatchObject({ projects: [own] });
  });

  test('keep the one that is open', async () => {
    const directory = join(host.directory, 'inside', '..');
    expect(await host.ask('POST', '/api/projects/forget', { directory })).toMatchObject({
      status: 400,
      body: { error: '不能移除当前打开的项目。' },
    });
  });
});

test('a project that was gone at the start is told of once', async () => {
  const missing = { name: 'gone', directory: '/gone' };
  host.studio.missingProject = missing;
  // The elements are evaluated in order, so the second request starts after the first has been
  // answered. It therefore has to find the note already gone.
  const [first, second] = [
    await host.ask('GET', '/api/projects'),
    await host.ask('GET', '/api/projects'),
  ];
  expect(first.body.skippedMissingProject).toEqual(missing);
  expect(second.body).not.toHaveProperty('skippedMissingProject');
});

test('a picker starts where new projects go, or in the folder above while that is missing', async () => {
  const path = join(host.home, 'projects');
  const ask = async () => (await host.ask('GET', '/api/projects/default-location')).body;
  // The folder for new projects does not exist yet, so the picker moves up to the home folder,
  // while path still names the place that is meant.
  expect(await ask()).toEqual({ path, pickerPath: host.home });
  await mkdir(path);
  expect(await ask()).toEqual({ path, pickerPath: path });
  // Without a path the listing starts above the open project, which is the home folder here.
  const folders = (await host.ask('GET', '/api/folders')).body;
  expect(folders).toMatchObject({ path: host.home, project: false });
  expect(folders.folders).toContainEqual({ name: 'projects', path, project: false });
});

test('what needs the cloud says that it is not there', async () => {
  expect(await host.ask('GET', '/api/projects/cloud')).toMatchObject({
    status: 501,
    body: { error: '云端项目在这个版本中还不可用。' },
  });
});
