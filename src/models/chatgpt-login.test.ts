/*
 * Runs the ChatGPT sign-in and sign-out against small Node scripts that play Codex, each written
 * into a temporary home and chosen through SYLVENT_CODEX. What a script prints passes through the
 * real process handling and output parsing, and the tests look at the resulting view, at the calls
 * of onDone, or at the files left behind. The clock for timeouts is fake, so the waiting periods
 * pass only when a test advances them, while the child processes run in real time.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Environment } from '#config/user-paths';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { isAlive } from '#system/process-identity';
import { CodexLogin, chatgptLogout } from './chatgpt-login.ts';
import { chatgptStatus } from './chatgpt-status.ts';

/**
 * The state resembles a device code, but its lower-case letters keep it from matching; otherwise
 * the device test would get its code too early.
 */
const page = 'https://auth.openai.com/oauth/authorize?state=AbCd-12345_x';
/**
 * The doubled backslashes leave the escape for the child to interpret. The colour codes must be
 * stripped before the search, since an address counts only at the start or after white space.
 */
const invitation = `process.stderr.write('Open \\x1b[94m${page}\\x1b[0m\\n');`;
/**
 * Keeps the child alive, so that the sign-in stays open until something ends it.
 */
const waits = 'setInterval(() => {}, 1000);';

let home: AgentHome;
const onDone = vi.fn<(environment: Environment) => void>();
let login: CodexLogin;

beforeEach(async () => {
  // The 900 ms after which start() answers without an address must not run out while a child is
  // still starting.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // however slow this computer is
  home = await createAgentHome();
  onDone.mockReset();
  login = new CodexLogin(home.environment, onDone);
});
afterEach(async () => {
  // Real timers come back first: stop() sets a timer for SIGKILL, which would never fire on a fake
  // clock that nobody advances. The home is removed last, when the child no longer needs it.
  vi.useRealTimers();
  await login.stop();
  await home.remove();
});

/** A Codex that does what a script says; `args` are its arguments. */
async function codex(script: string): Promise<Environment> {
  // A test may write two scripts, so each gets a name of its own.
  const file = home.path(`codex-${Math.random()}.mjs`);
  const imports = `import { existsSync, writeFileSync } from 'node:fs';`;
  await writeFile(file, `${imports} const args = process.argv.slice(2).join(' ');\n${script}`);
  return { ...home.environment, SYLVENT_CODEX: file };
}

describe('a user signs in', () => {
  test('on a page in the browser', async () => {
    const flag = home.path('signed-in');
    // The localhost address must be passed over. The right one arrives in two pieces, cut after
    // its 40th character, the question mark; the first piece has no white space behind it and so
    // is not taken for a whole address. The child exits with 0 once the flag file exists.
    const environment = await codex(`
      process.stdout.write('See https://localhost:1455/ and ${page.slice(0, 40)}');
      setTimeout(() => process.stdout.write('${page.slice(40)}\\n\\n'), 50);
      setInterval(() => existsSync(${JSON.stringify(flag)}) && process.exit(), 20);
    `);
    expect(await login.start({ environment })).toEqual({
      status: 'waiting',
      method: 'browser',
      url: page,
      code: null,
      error: null,
      startedAt: expect.any(String),
      finishedAt: null,
    });
    await writeFile(flag, '');
    // The environment given to start() is reported, not the one from the constructor.
    await vi.waitFor(() => expect(onDone.mock.calls).toEqual([[environment]]));
    expect(login.view()).toMatchObject({ status: 'done', finishedAt: expect.any(String) });
  });

  test('with a code, which is waited for as well', async () => {
    // The address comes at once and the code 100 ms later, so start() must hold its answer back
    // until both are there.
    const environment = await codex(`
      ${invitation}
      setTimeout(() => console.log(args + ' \\x1b[94mABCD-12345\\x1b[0m'), 100);
      ${waits}
    `);
    const view = await login.start({ environment, device: true });
    expect(view).toMatchObject({ method: 'device', url: page, code: 'ABCD-12345' });
  });

  test('while Codex takes its time, and later gives up', async () => {
    const started = login.start({ environment: await codex(waits) });
    // The asynchronous variant lets pending promises run first; the timer is set only after an
    // await inside the run.
    await vi.advanceTimersByTimeAsync(900);
    expect(await started).toMatchObject({ status: 'waiting', url: null });
    // With the 900 ms already gone, this passes the limit of 15 minutes. The timer cancels
    // synchronously, so the view can be read at once.
    vi.advanceTimersByTime(15 * 60_000);
    expect(login.view()).toMatchObject({
      status: 'cancelled',
      error: '15 分钟内没有完成登录，已停止。',
    });
  });
});

test.each([
  [
    'the port of the browser is taken',
    `console.error('Error logging in: Port 127.0.0.1:1457 is already in use'); process.exit(1)`,
    '本机 1455 端口被占用，换用设备码登录。',
  ],
  [
    'its service cannot be reached',
    `console.error('Error: no answer (https://auth.openai.com/api/usercode)'); process.exit(1)`,
    /^Error: no answer/,
  ],
  [
    'Codex says why',
    `console.error('1\\n2\\n\\n\\x1b[31m3\\x1b[0m\\n4'); process.exitCode = 1`,
    '2 3 4',
  ],
  ['Codex says nothing', 'process.exit(3)', '登录未完成（退出码 3）。'],
  ['Codex is ended by others', `process.kill(process.pid, 'SIGKILL')`, /SIGKILL/],
])('a sign-in fails: %s', async (_, script, error) => {
  const view = await login.start({ environment: await codex(script) });
  // The url stays null even where the error holds an address of the sign-in host, because a
  // bracket stands directly before it.
  expect(view).toMatchObject({ status: 'failed', url: null, error: expect.stringMatching(error) });
  expect(onDone).not.toHaveBeenCalled();
});

test.each(['no-codex', 'file/codex'])('without Codex nobody signs in: %s', async (name) => {
  await writeFile(home.path('file'), '');
  // One path does not exist, the other leads through a plain file as if it were a folder; both
  // must count as a missing program.
  const environment = { ...home.environment, SYLVENT_CODEX: home.path(name) };
  const view = await login.start({ environment });
  expect(view).toMatchObject({ status: 'failed', error: '没有找到 Codex CLI。' });
});

test('one sign-in at a time, unless the user begins again', async () => {
  const pidFile = home.path('pid');
  // It ignores SIGTERM, so SIGKILL has to end it. The process id is written before the invitation,
  // hence the file is there once start() has answered.
  const stubborn = await codex(`
    process.on('SIGTERM', () => {});
    writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));
    ${invitation} ${waits}
  `);
  // The first call stores its waiting run before it reaches an await, so the second is refused
  // even though both begin together.
  const [first, second] = await Promise.allSettled([
    login.start({ environment: stubborn }),
    login.start({ environment: stubborn }),
  ]);
  expect(first.status).toBe('fulfilled');
  expect(second).toMatchObject({ reason: { message: '已有一次登录在进行，先完成或取消它。' } });

  const environment = await codex(`${invitation} ${waits}`);
  const restarting = login.start({ environment, restart: true });
  // SIGKILL follows 400 ms after the polite signal. The new run starts its program only when the
  // old one has ended or the wait for it is over.
  await vi.advanceTimersByTimeAsync(400);
  const restarted = await restarting;
  expect(isAlive(Number(await readFile(pidFile, 'utf8')))).toBe(false);
  expect(restarted).toMatchObject({ status: 'waiting', url: page });
  expect(await login.stop()).toMatchObject({ status: 'cancelled', error: '已取消登录。' });
});

test('whoever signs out leaves neither a sign-in nor models behind', async () => {
  const { environment } = home;
  await mkdir(home.path('codex'));
  const files = ['auth.json', 'models_cache.json', 'model_catalog.json'];
  for (const file of files) {
    await writeFile(home.path(`codex/${file}`), '{"OPENAI_API_KEY":"sk-of-a-test"}');
  }
  expect(await chatgptStatus(environment)).toEqual({ loggedIn: true, method: 'apikey' });
  await chatgptLogout(environment);
  expect(await chatgptStatus(environment)).toEqual({ loggedIn: false, method: null });
  const left = await readdir(home.path('codex'));
  expect(left.filter((name) => files.includes(name))).toEqual([]);

  // Of the 306 characters the last 200 are kept: 194 times x and the six letters of logout.
  const failing = await codex(`console.log('x'.repeat(300) + args); process.exit(1)`);
  const message = `退出登录失败：${'x'.repeat(194)}logout`;
  await expect(chatgptLogout(failing)).rejects.toMatchObject({ message });
});
