import { describe, expect, test, vi } from 'vitest';
import { runProgram, streamProgram } from './run-program.ts';

const run = (script: string, options?: Parameters<typeof runProgram>[2]) =>
  runProgram(process.execPath, ['-e', script], options);

test('a program reads its input, also when that comes after its start', async () => {
  const echo = 'process.stdin.pipe(process.stdout)';
  const later = new Promise<string>((resolve) => setTimeout(resolve, 50, '晚'));
  expect((await run(echo, { input: '早' })).toString()).toBe('早');
  expect((await run(echo, { input: later })).toString()).toBe('晚');
});

test('a program may leave a long input unread', async () => {
  expect(await run('process.exit(0)', { input: 'x'.repeat(10_000_000) })).toHaveLength(0);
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
    const expected = {
      code: 'E_PROGRAM',
      exitCode: null,
      message: expect.stringMatching(message),
    };
    await expect(started()).rejects.toMatchObject(expected);
  });

  test('a program that fails', async () => {
    const failed = run('console.error(" why "); process.exitCode = 3');
    await expect(failed).rejects.toMatchObject({ code: 'E_PROGRAM', exitCode: 3, message: 'why' });
  });

  test('an input that never comes', async () => {
    const input = Promise.reject(new Error('no input'));
    await expect(run('process.stdin.resume()', { input })).rejects.toThrow('no input');
  });

  test('more output than was asked for', async () => {
    const endless = 'setInterval(() => process.stdout.write("x".repeat(1000)))';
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

  test('when its time is over', async () => {
    const output = streamProgram(process.execPath, ['-e', parent], { timeout: 1500 });
    const { value: child } = await output.next();
    await expect(output.next()).rejects.toMatchObject({ code: 'L_RESOURCE_LIMIT' });
    await waitForEnd(Number(child));
  });

  test('when nobody reads on', async () => {
    const output = streamProgram(process.execPath, ['-e', parent]);
    const { value: child } = await output.next();
    await output.return(undefined);
    await waitForEnd(Number(child));
  });
});

function waitForEnd(pid: number): Promise<void> {
  const isGone = () => expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  return vi.waitFor(isGone, { timeout: 10_000 }); // the system clears away orphans in its own time
}
