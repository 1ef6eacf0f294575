/*
 * Runs real Node processes through `runProgram` and `streamProgram` and checks their output, their
 * failures and that nothing they started is left over. The first group goes through the same tests
 * twice, with a mocked memory size that decides whether programs are started directly or, on
 * Linux, by the launcher. That mock holds for the whole test process, so `takeSize` has to come
 * before the tests that depend on it, and `restoreAllMocks` after them. Scripts print process
 * numbers, which the tests read from the first chunk and then poll until the system no longer
 * knows them.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { runProgram, streamProgram } from './run-program.ts';

/**
 * `process.execPath` is an absolute path, so a script still starts when a test replaces the whole
 * environment and leaves no PATH.
 */
const run = (script: string, options?: Parameters<typeof runProgram>[2]) =>
  runProgram(process.execPath, ['-e', script], options);

// `findLauncher` draws the line at 150 MiB: 0 stays below it, and 2 ** 30 (1 GiB) is above. On
// systems other than Linux both cases start programs directly.
describe.each([
  ['a small process', 0],
  ['a large process', 2 ** 30],
])('in %s', (_, size) => {
  // Has to be awaited: until the launcher has sent its first message, even a large process starts
  // its programs directly, and the tests would cover the wrong path.
  beforeAll(() => takeSize(size));
  afterAll(() => vi.restoreAllMocks());

  test('a program reads its input, also when that comes after its start', async () => {
    const echo = 'process.stdin.pipe(process.stdout)';
    // Resolves only after the program was started. With a launcher the input then travels in a
    // message of its own, after the command.
    const later = new Promise<string>((resolve) => setTimeout(resolve, 50, '晚'));
    expect((await run(echo, { input: '早' })).toString()).toBe('早');
    expect((await run(echo, { input: later })).toString()).toBe('晚');
  });

  test('a program may leave a long input unread', async () => {
    // Far more than a pipe holds, so writing is cut off when the program exits. Without the error
    // handler on standard input in `streamChild`, that would be an uncaught error here.
    expect(await run('process.exit(0)', { input: 'x'.repeat(10_000_000) })).toHaveLength(0);
  });

  test('a program runs where and with what it is told, else as this process does', async () => {
    const look = 'process.stdout.write(process.cwd() + process.env.COLOR)';
    expect(String(await run(look, { cwd: '/', env: { COLOR: 'red' } }))).toBe('/red');
    // In the large case the launcher was forked before this and has the older environment. The
    // test passes because `stream` copies `process.env` into each command.
    vi.stubEnv('COLOR', 'blue');
    expect(String(await run(look))).toBe(`${process.cwd()}blue`);
    vi.unstubAllEnvs();
  });

  describe('a failure tells what happened', () => {
    test.each([
      ['a program that does not exist', () => runProgram('no-such-program', []), /ENOENT/],
      [
        'too long an argument',
        () => runProgram('echo', ['x'.repeat(10_000_000)]),
        /E2BIG|ENAMETOOLONG/,
      ],
    ])('%s', async (_, started, message) => {
      // The two cases fail by different ways: a missing program is reported by the `error` event
      // of the child, too long an argument by an exception from `spawn`. Both have to arrive as
      // the same kind of failure.
      const expected = {
        code: 'E_PROGRAM',
        exitCode: null,
        message: expect.stringMatching(message),
      };
      await expect(started()).rejects.toMatchObject(expected);
    });

    test('a program that fails', async () => {
      const failed = run('console.error(" why "); process.exitCode = 3');
      await expect(failed).rejects.toMatchObject({
        code: 'E_PROGRAM',
        exitCode: 3,
        message: 'why',
      });
    });

    test('an input that fails, or never comes', async () => {
      // The program would wait for input forever, so it is ended when the promise rejects.
      // `streamProgram` then awaits the input again, which throws the original error instead of a
      // `ProgramFailure`.
      const failed = Promise.reject(new Error('no input'));
      const read = 'process.stdin.resume()';
      await expect(run(read, { input: failed })).rejects.toThrow('no input');
      // This input never settles, so `streamProgram` must look at `timedOut` before it awaits the
      // input; the other way round it would hang.
      const late = run(read, { input: new Promise(() => {}), timeout: 100 });
      await expect(late).rejects.toMatchObject({ code: 'L_RESOURCE_LIMIT' });
    });

    test('more output than was asked for', async () => {
      const endless = 'setInterval(() => process.stdout.write("x".repeat(1000)))';
      // The limit is passed at the first chunk that brings the sum above 5000 bytes. Throwing
      // there leaves the `for await` loop, which also ends the endless program.
      await expect(run(endless, { maxBuffer: 5000 })).rejects.toMatchObject({
        code: 'L_RESOURCE_LIMIT',
      });
    });
  });

  describe('nothing that a program started outlives it', () => {
    /** Starts a child that never ends by itself, and prints its number. */
    const parent = `
      const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
      console.log(child.pid);
      setInterval(() => {}, 1000);`;
    /** Leaves its output to such a child, and ends. */
    const gone = `
      const script = 'setTimeout(() => console.log(process.pid), 500); setInterval(() => {}, 1000)';
      require('node:child_process').spawn(process.execPath, ['-e', script], { stdio: 'inherit' });
      process.exit();`;

    test('when its time is over', async () => {
      // The time must suffice for two Node processes to start and for the number to be printed, or
      // the first `next` would already fail.
      const output = streamProgram(process.execPath, ['-e', parent], { timeout: 1500 });
      const { value: child } = await output.next();
      await expect(output.next()).rejects.toMatchObject({ code: 'L_RESOURCE_LIMIT' });
      await waitForEnd(Number(child));
    });

    test.each([
      ['while it runs', parent],
      ['after its own end', gone],
    ])('when nobody reads on %s', async (_, script) => {
      // With `gone` the program itself has exited, but its child still holds the output open, so
      // the stream has not ended. `return` must then signal the whole group, as the first process
      // is no longer there to be ended.
      const output = streamProgram(process.execPath, ['-e', script]);
      const { value: child } = await output.next();
      await output.return(undefined);
      await waitForEnd(Number(child));
    });
  });
});

describe.runIf(process.platform === 'linux')('the launcher of a large process', () => {
  // Prints first the number of whoever started it, which is the launcher if there is one, and then
  // its own.
  const endless = 'console.log(process.ppid, process.pid); setInterval(() => {}, 1000)';

  test.each([
    ['is killed', 'process.kill(process.pid, "SIGKILL")'],
    ['comes to its end', 'await output.return()'],
  ])('ends with its programs when that process %s', async (_, end) => {
    // A separate large process, since it has to die in the test. The module is imported by its
    // full URL because a script given with `-e` has no file of its own to resolve from. The loop
    // is needed because the first programs are started directly: `parseInt` reads the leading
    // number, the parent, and only when that is another process has the launcher taken over.
    const large = `
      process.memoryUsage.rss = () => 2 ** 30;
      const { streamProgram } = await import(${JSON.stringify(import.meta.resolve('./run-program.ts'))});
      for (;;) {
        const output = streamProgram(process.execPath, ['-e', ${JSON.stringify(endless)}]);
        const pids = String((await output.next()).value);
        if (parseInt(pids) !== process.pid) {
          console.log(pids);
          ${end};
          break;
        }
        await output.return();
      }`;
    const output = streamProgram(process.execPath, ['--input-type=module', '-e', large]);
    const pids = String((await output.next()).value).split(' ');
    // Waits for the large process to end. After SIGKILL this rejects and after a normal end it
    // does not; both will do.
    await output.next().catch(() => {});
    for (const pid of pids) await waitForEnd(Number(pid));
  });

  test('is replaced when it dies, and what it ran has failed', async () => {
    await takeSize(2 ** 30);
    const output = streamProgram(process.execPath, ['-e', endless]);
    const [launcher, program] = String((await output.next()).value).split(' ');
    // The program is in a group of its own and survives this. It ends because the `disconnect`
    // handler in this process signals the programs that it knows to be running.
    process.kill(Number(launcher), 'SIGKILL');
    await expect(output.next()).rejects.toMatchObject({
      code: 'E_PROGRAM',
      message: expect.stringContaining('has ended'),
    });
    await waitForEnd(Number(program));
    // Succeeds only once a program has been started by another process again, which takes a new
    // launcher.
    await takeSize(2 ** 30);
    vi.restoreAllMocks();
  });
});

/** Makes this process look small or large, and waits until its programs are started that way. */
async function takeSize(size: number): Promise<void> {
  vi.spyOn(process.memoryUsage, 'rss').mockReturnValue(size);
  // Enough for the two sizes in use; a size between 0 and the limit of `findLauncher` would be
  // judged wrongly.
  const isLaunched = process.platform === 'linux' && size > 0;
  const look = async () => {
    const starter = await run('console.log(process.ppid)');
    expect(Number(starter) !== process.pid).toBe(isLaunched);
  };
  await vi.waitFor(look, { timeout: 10_000 });
}

/**
 * Signal 0 delivers nothing and only asks whether the process exists; ESRCH means that it does
 * not.
 */
function waitForEnd(pid: number): Promise<void> {
  const isGone = () => expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  return vi.waitFor(isGone, { timeout: 10_000 }); // the system clears away orphans in its own time
}
