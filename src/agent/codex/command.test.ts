/*
 * Tests the argument lists of `appServerArgs` and `cliArgs` from two sides. The first suite starts
 * the installed Codex with them, in a temporary home and with a local `ModelService` in place of a
 * model, and looks at the settings that Codex reports or at the requests that reach the service.
 * The second suite compares whole lists for the restricted sandbox of Windows, which it gets by
 * passing `platform`, and so starts no program.
 */
import { spawn } from 'node:child_process';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { childEnvironment } from '#agent/child-environment';
import { splitLines } from '#base/split-lines';
import { setLaunch } from '#core/launch';
import { type AgentHome, connectTo, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, says } from '#stand-ins/model-service';
import { runProgram } from '#system/run-program';
import { clientInfo } from './client-info.ts';
import { appServerArgs, type CodexOptions, cliArgs, type ExecOptions } from './command.ts';
import { cliCommand } from './program.ts';

describe('the real Codex', () => {
  let home: AgentHome;
  let service: ModelService;
  let options: CodexOptions;
  // The options are built anew for each test, because their paths and the connection belong to the
  // home and the service just made.
  beforeEach(async () => {
    home = await createAgentHome();
    vi.stubEnv('HOME', home.directory);
    service = await ModelService.start();
    await mkdir(home.path('project'));
    options = {
      workspace: home.path('project'),
      environment: home.environment,
      connection: connectTo(service).config ?? [],
      model: 'stand-in',
    };
  });
  // `setLaunch` changes state that outlives a test, and `mcpServerArgs` reads the runtime flag
  // from it, so it is set back here.
  afterEach(async () => {
    setLaunch({ kind: 'cli', archive: null });
    vi.unstubAllEnvs();
    await service.stop();
    await home.remove();
  });

  test('understands every setting of a session', async () => {
    // The name `RUN_SCRIPT` has to turn up after the two fixed variables of `compute` below: a
    // server gets just the variables that are named to it.
    setLaunch({ kind: 'desktop', archive: null, scriptRuntimeFlag: { RUN_SCRIPT: '1' } });
    // The cache path holds quotes, a space, a backslash and Chinese characters. It comes back
    // unchanged only if it was quoted rightly for Codex's configuration.
    const args = await appServerArgs({
      ...options,
      network: true,
      cache: home.path('"缓存" \\ cache'),
      effort: 'low',
      webSearch: false,
      loginShell: false,
      subagents: 3,
      servers: { canvas: '/canvas.mjs', compute: '/compute.mjs' },
    });
    const server = {
      command: process.execPath,
      required: true,
      default_tools_approval_mode: 'approve',
    };
    // Codex reports more settings than were passed, hence the partial match. Arrays are still
    // compared whole, so `env_vars` must hold exactly these three names.
    expect(await readSettings(args)).toMatchObject({
      model: 'stand-in',
      model_reasoning_effort: 'low',
      web_search: 'disabled',
      allow_login_shell: false,
      shell_environment_policy: { ignore_default_excludes: false },
      project_doc_max_bytes: 0,
      skills: { include_instructions: false },
      agents: { max_concurrent_threads_per_session: 3 },
      features: { apps: false, plugins: false },
      default_permissions: 'sylvent-workspace',
      permissions: {
        'sylvent-workspace': {
          filesystem: { [home.path('"缓存" \\ cache')]: 'write' },
          network: { enabled: true },
        },
      },
      mcp_servers: {
        canvas: { ...server, args: ['/canvas.mjs'], tool_timeout_sec: 1210 },
        compute: {
          ...server,
          args: ['/compute.mjs'],
          env_vars: ['SYLVENT_COMPUTE_URL', 'SYLVENT_COMPUTE_TOKEN', 'RUN_SCRIPT'],
          tool_timeout_sec: 1900,
        },
      },
    });
  });

  test('answers a single prompt, and goes on with the thread later', async () => {
    const first = await answer('one', {});
    // With `--json` the output is one event per line, and the first one carries the id that the
    // second turn resumes.
    const { thread_id } = JSON.parse(first.split('\n')[0] ?? '');
    const images = [home.path('a.png'), home.path('a.png')];
    await writeFile(home.path('a.png'), Buffer.from(onePixel, 'base64'));
    await answer('two', { resumeSessionId: thread_id, images, readOnly: true });
    expect(await readFile(home.path('message.md'), 'utf8')).toBe('two');
    const { input, tools = [] } = service.requests[1]?.body ?? {};
    // Three matches: the prompt of the first turn, which shows that the thread went on, and
    // `input_image` twice, as the same picture given twice is sent twice.
    expect(JSON.stringify(input).match(/"Reply with one"|input_image/g)).toHaveLength(3);
    // `readOnly` disables the shell tools, so the model is not even offered one.
    expect(JSON.stringify(tools)).not.toContain('exec_command');
  });

  /** Runs a turn; what Codex prints of it. */
  async function answer(reply: string, more: Partial<ExecOptions>): Promise<string> {
    // The reply has to be waiting before Codex starts, as the request comes during the run.
    service.reply(says(reply));
    const args = await cliArgs({ ...options, messagePath: home.path('message.md'), ...more });
    const { command, env } = await program();
    return String(await runProgram(command, args, { env, input: `Reply with ${reply}` }));
  }

  /** The settings as Codex has understood them. */
  async function readSettings(args: readonly string[]): Promise<unknown> {
    const { command, env } = await program();
    const codex = spawn(command, args, { env, stdio: ['pipe', 'pipe', 'ignore'] });
    const initialize = { id: 1, method: 'initialize', params: { clientInfo } };
    const questions = [
      initialize,
      { method: 'initialized' },
      { id: 2, method: 'config/read', params: {} },
    ];
    // The questions are written without waiting for answers. The loop below passes over other
    // lines until the one with id 2.
    for (const question of questions) codex.stdin.write(`${JSON.stringify(question)}\n`);
    try {
      for await (const line of splitLines(codex.stdout)) {
        const { id, result } = JSON.parse(line);
        if (id === 2) return result.config;
      }
    } finally {
      // Standard input stays open, so the app server would go on running. This also runs when the
      // loop returns early.
      codex.kill();
    }
    // Reached when Codex ends without an answer; the expectation then fails on `undefined`.
    return undefined;
  }

  async function program() {
    // The key comes last, so it wins over one of the same name in the child environment.
    const env = { ...(await childEnvironment(home.environment)), SYLVENT_API_KEY: 'key' };
    return { command: cliCommand(home.environment).command, env };
  }
});

describe('the restricted sandbox of Windows', () => {
  const options: ExecOptions = {
    workspace: 'C:\\Work',
    messagePath: 'C:\\run\\message.md',
    platform: 'win32',
    sandboxBackend: 'unelevated',
  };
  const extensions = ['--config', 'features.apps=false', '--config', 'features.plugins=false'];
  const noNetwork = ['--config', 'sandbox_workspace_write.network_access=false'];
  // `turnSettings` adds these in this order: no instructions, the shell's environment, then the
  // arguments for Windows.
  const end = [
    ...['--config', 'project_doc_max_bytes=0', '--config', 'skills.include_instructions=false'],
    ...['--config', 'shell_environment_policy.ignore_default_excludes=false'],
    ...['--config', 'windows.sandbox="unelevated"', '--config', 'features.prefer_mxc=false'],
  ];

  test('knows no profiles, and each turn starts a thread of its own', async () => {
    // These three become the single `D:\data`: the empty one is dropped, and the last differs by
    // its closing backslash alone.
    const writableRoots = ['D:\\data', '', 'D:\\data\\'];
    const args = await cliArgs({
      ...options,
      cache: 'C:\\cache',
      writableRoots,
      resumeSessionId: 'a',
    });
    // The session id `a` leaves no trace: there is no `resume`, and `--cd` is given as for a new
    // thread.
    expect(args).toEqual([
      ...['--ask-for-approval', 'never', 'exec'],
      ...['--ignore-user-config', '--ignore-rules', '--skip-git-repo-check'],
      ...extensions,
      ...['--sandbox', 'workspace-write', '--add-dir', 'C:\\cache', '--add-dir', 'D:\\data'],
      ...noNetwork,
      ...['--json', '--color', 'never', '--cd', 'C:\\Work'],
      ...['--output-last-message', 'C:\\run\\message.md'],
      ...end,
      '-',
    ]);
    expect(await appServerArgs(options)).toEqual([
      ...['app-server', '--listen', 'stdio://'],
      ...extensions,
      ...noNetwork,
      ...end,
    ]);
  });

  test('cannot give full access, for it could hide nothing', async () => {
    // Both functions are async, so the error that `chooseSandbox` throws arrives as a rejected
    // promise.
    for (const create of [appServerArgs, cliArgs]) {
      await expect(create({ ...options, access: 'full' })).rejects.toThrow('受限沙箱模式');
    }
  });
});

/**
 * Can stand below its use, since the test's callback runs after the whole module has been
 * evaluated.
 */
const onePixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
