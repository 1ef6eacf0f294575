import { mkdir, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { packagedCodexVersion } from './codex/program.ts';
import { measureEnvironment } from './measured-environment.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

test('an experiment knows the machine and the tools that it ran with', async () => {
  const { platform, arch, version } = process;
  const measured = await measureEnvironment(home.environment);
  expect(measured).toMatchObject({ platform, arch, node: version, runtime: null });
  expect(measured.cli).toContain(packagedCodexVersion);
  expect(measured).not.toHaveProperty('mirrors');
});

test('what is missing or broken holds up no experiment, and no password is recorded', async () => {
  await mkdir(home.path('runtime'));
  await writeFile(home.path('runtime/runtime.json'), '{"python":"3.13"}');
  const environment = {
    ...home.environment,
    SYLVENT_CODEX: home.path('no-codex'),
    SYLVENT_RUNTIME: home.path('runtime'),
    SYLVENT_NO_DEVELOPER_TOOLS: '1',
  };
  const mirrors = { huggingface: 'https://me:secret@hub.example/a' };
  expect(await measureEnvironment(environment, { mirrors })).toMatchObject({
    cli: null,
    developerTools: false,
    mirrors: { HF_ENDPOINT: 'https://hub.example/a' },
    runtime: { python: '3.13' },
  });
});
