import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { childEnvironment } from '#agent/child-environment';
import { cliCommand } from '#agent/codex/program';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { streamProgram } from '#system/run-program';
import { type ProfileOptions, permissionArgs } from './permission-profile.ts';
import { sandboxCapabilities } from './sandbox-backends.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
  vi.stubEnv('HOME', home.directory);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await home.remove();
});

async function write(...names: string[]): Promise<void> {
  for (const name of names) {
    await mkdir(dirname(home.path(name)), { recursive: true });
    await writeFile(home.path(name), 'content');
  }
}

describe.runIf(process.platform === 'linux')('the commands of an agent', () => {
  /** Runs a script in the real sandbox of Codex, in the folder `project`. */
  async function* runInSandbox(
    script: string,
    { args = [], ...options }: Partial<ProfileOptions> & { args?: readonly string[] } = {},
  ): AsyncGenerator<string> {
    const { environment } = home;
    const workspace = home.path('project');
    const profile = await permissionArgs({ workspace, environment, ...options });
    const name = JSON.parse(profile[1]?.split('=')[1] ?? '');
    const { command, prefix } = cliCommand(environment);
    const sandbox = [...prefix, 'sandbox', ...profile, '-P', name, '-C', workspace, '--'];
    const output = streamProgram(command, [...sandbox, 'bash', '-c', script, 'bash', ...args], {
      env: await childEnvironment(environment),
      cwd: workspace,
    });
    for await (const chunk of output) yield chunk.toString();
  }

  /** What a command can do with each file or folder: `rw`, `r`, or nothing. */
  async function probe(names: readonly string[], options?: Partial<ProfileOptions>) {
    const script =
      'for path; do [ -r "$path" ] && printf r; [ -w "$path" ] && printf w; echo; done';
    const args = names.map((name) => (name.startsWith('/') ? name : home.path(name)));
    const output = await Array.fromAsync(runInSandbox(script, { args, ...options }));
    const found = output.join('').split('\n');
    return Object.fromEntries(names.map((name, index) => [name, found[index]]));
  }

  test.each<[string, Partial<ProfileOptions>, object]>([
    ['write where the agent works', {}, { project: 'rw', cache: 'rw', granted: 'rw', '/usr': 'r' }],
    ['write nothing', { readOnly: true }, { project: 'r', cache: 'r', granted: 'r', '/usr': 'r' }],
    ['write anywhere', { full: true }, { project: 'rw', cache: 'rw', granted: 'rw', '/usr': 'rw' }],
  ])('%s, and never read secrets and records', async (_, options, expected) => {
    const records = ['project/yarex/a.json', 'project/.sylvent/state/a', 'research/yarex/a.json'];
    const secrets = ['.ssh/id', '.netrc', 'ssh-agent', 'session/bus', 'hidden/a', ...records];
    await write('project/a', 'cache/a', 'granted/a', ...secrets);
    const found = await probe([...Object.keys(expected), ...secrets], {
      cache: home.path('cache'),
      projectDirectory: home.path('research'),
      writableRoots: [home.path('granted'), home.path('project')],
      hidden: [home.path('hidden')],
      environment: {
        ...home.environment,
        SSH_AUTH_SOCK: home.path('ssh-agent'),
        XDG_RUNTIME_DIR: home.path('session'),
      },
      ...options,
    });
    const denied = Object.fromEntries(secrets.map((name) => [name, '']));
    expect(found).toEqual({ ...expected, ...denied });
  });

  test('cannot read secrets that the user keeps elsewhere, behind links', async () => {
    await write('project/a', 'dots/aws/key', 'dots/netrc');
    await symlink('dots/aws', home.path('.aws'));
    await symlink('dots/netrc', home.path('.netrc'));
    await symlink('nowhere', home.path('.kube'));
    await symlink('.docker', home.path('.docker'));
    const names = ['.aws/key', 'dots/aws/key', '.netrc', 'dots/netrc'];
    expect(Object.values(await probe(names))).toEqual(['', '', '', '']);
  });

  test('cannot read secrets through a link that came with the project', async () => {
    await write('project/a', '.ssh/id');
    await symlink('../.ssh', home.path('project/cache'));
    const found = await probe(['.ssh/id', 'project/cache/id'], {
      cache: home.path('project/cache'),
    });
    expect(Object.values(found)).toEqual(['', '']);
  });

  test('cannot move a folder away to read what is hidden in it', async () => {
    await write('project/.sylvent/state/a', 'project/.sylvent/cache/a');
    const cache = home.path('project/.sylvent/cache');
    const script =
      'mv .sylvent other 2>&1; mv .sylvent/cache/a .sylvent/cache/b; ls .sylvent/cache';
    const output = await Array.fromAsync(runInSandbox(script, { cache }));
    expect(output.join('')).toMatch(/busy\nb\n$/);
  });

  test('cannot read secrets in a home folder that is the project itself', async () => {
    await write('project/.sylvent/credentials.json', 'project/.sylvent/cache/a', 'project/.ssh/id');
    vi.stubEnv('HOME', home.path('project'));
    const environment = { HOME: home.path('project') };
    const names = ['.sylvent/credentials.json', '.sylvent/cache/a', '.ssh/id'];
    const found = await probe(
      names.map((name) => `project/${name}`),
      { environment, cache: home.path('project/.sylvent/cache') },
    );
    expect(Object.values(found)).toEqual(['', 'rw', '']);
  });

  test('make no files to hide what does not exist: killed, they would leave them', async () => {
    await write('project/a', 'codex/a');
    const listFiles = async () => {
      const found = await Promise.all(['', 'project'].map((name) => readdir(home.path(name))));
      return found.flat().filter((name) => !codexFolders.includes(name));
    };
    const before = await listFiles();
    const running = runInSandbox('echo started; sleep 60', { full: true });
    await running.next();
    expect(await listFiles()).toEqual(before);
    await running.return(undefined);
  });
  const codexFolders = ['.agents', '.aws', '.codex', '.git']; // it protects them itself
});

test('a sandbox that marks the files themselves gets only what it can mark', async () => {
  await write('project/yarex/a', 'project/records', 'granted/a', '.netrc');
  const [, , , rules] = await permissionArgs({
    workspace: home.path('project'),
    writableRoots: [home.path('granted'), home.path('missing'), '/'],
    full: true,
    environment: home.environment,
    capability: sandboxCapabilities['windows-elevated'],
  });
  const access = (name: string) => rules?.split(`"${home.path(name)}"="`)[1]?.split('"')[0];
  const names = [
    'granted',
    'missing',
    '.ssh',
    '.netrc',
    '.pypirc',
    'project/yarex',
    'project/records',
  ];
  expect(names.map(access)).toEqual([
    'write',
    undefined,
    'deny',
    'deny',
    undefined,
    'deny',
    undefined,
  ]);
  expect(rules).toContain('{":root"="read",":tmpdir"="write",');
  expect(rules).not.toContain('"/"=');
});

test('on Windows, paths are those of Windows', async () => {
  const [, , , rules] = await permissionArgs({
    workspace: 'C:\\Work',
    environment: { USERPROFILE: 'C:\\Users\\u', APPDATA: 'relative' },
    platform: 'win32',
    sandboxBackend: 'mxc',
  });
  for (const path of ['C:\\Users\\u\\.config\\gh', 'C:\\Work\\.sylvent\\state']) {
    expect(rules).toContain(`${JSON.stringify(path)}="deny"`);
  }
  expect(rules).toContain(`${JSON.stringify('C:\\Work')}="write"`);
});
