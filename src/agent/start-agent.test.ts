import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, readlink, stat, symlink } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MemoryGuard } from '#core/memory-guard';
import { type AgentHome, connectTo, createAgentHome } from '#stand-ins/agent-home';
import {
  type AgentStep,
  exits,
  leaves,
  pauses,
  prints,
  scriptAgent,
} from '#stand-ins/agent-program';
import { ModelService, refuses, runs, says } from '#stand-ins/model-service';
import type { AgentOptions } from './agent-run.ts';
import { chatBridge } from './chat-bridge.ts';
import { startAgent } from './start-agent.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

/**
 * `environment` is taken out so that a test's variables are added to those of the home; any other
 * option replaces its default.
 */
function start({ environment, ...options }: Partial<AgentOptions>) {
  return startAgent({
    workspace: home.path('project'),
    directory: home.path('run'),
    prompt: 'Go',
    environment: { ...home.environment, ...environment },
    ...options,
  });
}

const readLog = (name: string) => readFile(home.path(`run/${name}`), 'utf8');

describe('Codex', () => {
  let service: ModelService;
  beforeEach(async () => {
    service = await ModelService.start();
  });
  afterEach(() => service.stop());

  test('works in the workspace and ends with its reply', async () => {
    // The first reply also asks for a command, so the turn goes on to a second reply. Only the
    // text of the last one becomes the summary.
    service.reply(says('I look.'), runs('echo found > note && cat note'));
    service.reply(says('It is', ' there.'));
    const { done } = await start({ connection: connectTo(service), model: 'stand-in' });
    expect(await done).toMatchObject({
      status: 'completed',
      error: null,
      summary: 'It is there.',
      exitCode: 0,
      usage: { input_tokens: 200, cached_input_tokens: 80, output_tokens: 20 },
    });
    expect(await readFile(home.path('project/note'), 'utf8')).toBe('found\n');
    expect(await readLog('message.md')).toBe('It is there.');
    for (const name of ['events.jsonl', 'raw-events.jsonl', 'stderr.log', 'live.json']) {
      // The mask removes the bits for the type of file; what remains must let only the owner read
      // and write.
      expect((await stat(home.path(`run/${name}`))).mode & 0o777).toBe(0o600);
    }
  });

  test('tells what the model service answered in place of a reply', async () => {
    service.reply(refuses(400, '<html>No such model</html>'));
    // The program gets the address of the bridge, while `bridgeOrigin` names the service behind it
    // and is handed to the transcript.
    const connection = {
      ...connectTo({ url: await chatBridge().url(service.url) }),
      bridgeOrigin: new URL(service.url).origin,
    };
    const { done } = await start({ connection, model: 'stand-in' });
    expect(await done).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('HTTP 400'),
      modelDiagnostic: { reason: 'http', status: 400 },
      modelResponsePreview: { text: '<html>No such model</html>', truncated: false },
    });
  });

  test('is stopped in the middle of a command, and the command with it', async () => {
    // The growing file shows from outside whether the command is still alive: each round adds the
    // three bytes of `on` and a line break.
    service.reply(runs('while sleep 0.1; do echo on >> ticks; done'));
    const { done, cancel } = await start({ connection: connectTo(service), model: 'stand-in' });
    const ticks = async () => (await stat(home.path('project/ticks'))).size;
    // `stat` fails until the first tick is written, and `waitFor` repeats it until then, so the
    // cancelling surely meets a running command.
    await vi.waitFor(ticks, { timeout: 20_000 });
    cancel();
    // A second call must do no harm; `terminate` keeps the timer for SIGKILL that the first one
    // set.
    cancel();
    expect(await done).toMatchObject({ status: 'cancelled', error: null });
    const last = await ticks();
    // Time for about three more rounds of 0.1 s. If the size stays the same, the command has ended
    // too, not just the program that ran it.
    await sleep(300);
    expect(await ticks()).toBe(last);
  });
});

/**
 * One line as an app server prints it while it tries to reconnect. The reason in brackets has to
 * turn up in the error of the run.
 */
const notice = `${JSON.stringify({
  method: 'error',
  params: { error: { message: 'Reconnecting... waiting for network (no route)' } },
})}\n`;

// Each case has the steps of the program and the part of the result that has to match. Exit code 0
// proves nothing by itself: as long as the turn is not over, the run has failed. Lines that are no
// messages, on the other hand, must not disturb a run that goes well.
test.each<[string, AgentStep[], object]>([
  [
    'prints nonsense between its messages',
    [prints('\n\0{]}\r\n[]\n"x"\nnull\n{"method":5}\n')],
    { status: 'completed', error: null },
  ],
  [
    'dies in the middle of a line',
    [prints('{"method":'), exits(3)],
    { status: 'failed', error: 'Agent 未正常完成（退出码 3）。请查看原始日志。', exitCode: 3 },
  ],
  [
    'exits as if all were well, before its turn is over',
    [exits(0)],
    { status: 'failed', error: 'Agent 未正常完成（退出码 0）。请查看原始日志。' },
  ],
  [
    'waits for the network for too long',
    [prints(notice.repeat(4)), pauses(60_000)],
    {
      status: 'failed',
      error: '模型连接中断，多次重试仍未恢复（no route）。请检查模型服务或网络后重试。',
    },
  ],
])('a program that %s', async (_, steps, result) => {
  const { done } = await start({ connection: scriptAgent(steps) });
  expect(await done).toMatchObject(result);
});

describe('a run', () => {
  test('ends what its program left behind', async () => {
    // The sleeping process would outlast the program by far, so it can only be gone because the
    // run ended it. The audit has to name exactly one stopped process and no survivor.
    const steps = [leaves('exec sleep 60'), pauses(100)];
    const handle = await start({ connection: scriptAgent(steps) });
    expect(await handle.done).toMatchObject({ status: 'completed' });
    expect(handle.processAudit).toMatchObject({ stopped: [expect.any(Number)], survivors: [] });
  });

  test('ends with its time', async () => {
    // 0.01 minutes are 600 ms, and the program would pause for 60 s, so only the limit can end it.
    // The short poll interval of 20 ms keeps the check from coming much later.
    const options = { timeoutMinutes: 0.01, environment: { SYLVENT_PROCESS_POLL_MS: '20' } };
    const { done } = await start({ connection: scriptAgent([pauses(60_000)]), ...options });
    expect(await done).toMatchObject({
      status: 'timed-out',
      error: '达到任务书声明的 0.01 分钟时限，已停止进程并保留现场。',
    });
  });

  test('ends when it takes too much memory', async () => {
    // With 1 MB given as available, even a small program that merely waits takes too much.
    const guard = await MemoryGuard.create({ environment: { SYLVENT_MEMORY_AVAILABLE_MB: '1' } });
    const { done } = await start({ connection: scriptAgent([pauses(60_000)]), guard });
    expect(await done).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('实验进程树内存达到'),
      resources: { exceeded: {} },
    });
  });

  test.runIf(existsSync('/dev/full'))('fails when its log cannot be written', async () => {
    await mkdir(home.path('run'));
    // On Linux, opening `/dev/full` works and each write to it fails with ENOSPC. The link must be
    // there before the start, so that the log is opened through it and the failure comes only
    // while the program runs.
    await symlink('/dev/full', home.path('run/raw-events.jsonl'));
    const { done } = await start({ connection: scriptAgent([pauses(60_000)]) });
    expect(await done).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('ENOSPC'),
    });
  });

  test.runIf(existsSync('/proc/self/fd'))('holds no log open when it cannot begin', async () => {
    // A folder in the place of a log makes opening it fail, so the start is rejected instead of
    // giving a failed run.
    await mkdir(home.path('run/stderr.log'), { recursive: true });
    await expect(start({})).rejects.toThrow('EISDIR');
    const files = (await readdir('/proc/self/fd')).map((name) => `/proc/self/fd/${name}`);
    // Each entry links to what is open. The descriptor that listed the folder is closed by now, so
    // its link can no longer be read, which is no failure here.
    const open = await Promise.all(files.map((file) => readlink(file).catch(() => '')));
    expect(open.filter((file) => file.startsWith(home.directory))).toEqual([]);
  });

  test('tells when there is no program', async () => {
    // `spawn` reports a missing program only later, through an event. So the start still succeeds,
    // without a process id, and the failure stands in the result.
    const { done, pid } = await start({ environment: { SYLVENT_CODEX: home.path('none') } });
    expect(pid).toBeNull();
    expect(await done).toMatchObject({
      status: 'failed',
      error: '没有找到 Codex CLI。请安装或设置 SYLVENT_CODEX。',
      exitCode: null,
      signal: null,
    });
  });

  test('takes a program for a single prompt as it is', async () => {
    const output = 'not an event\n';
    const connection = scriptAgent([prints(output)], { form: 'single-prompt' });
    const { done } = await start({ connection, prompt: 'Say this' });
    expect(await done).toMatchObject({ status: 'completed', summary: 'Say this' });
    // The line break in front shows that the output begins on a line of its own, after something
    // else in the log.
    expect(await readLog('events.jsonl')).toContain(`\n${output}`);
  });
});

test.each<[string, Partial<AgentOptions>, string]>([
  ['a service without a model', { connection: { service: 'other' } }, '这个服务商还没有添加模型。'],
  ['an agent that nobody can run', { connection: { cliDriver: 'kimi' } }, '这里不能运行 kimi。'],
])('%s is refused before anything starts', async (_, options, message) => {
  await expect(start(options)).rejects.toThrow(message);
  // The folder of the run must not exist: both refusals come before the logs are opened.
  await expect(stat(home.path('run'))).rejects.toThrow();
});
