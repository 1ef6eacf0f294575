/*
 * Runs the real host as a separate process and talks to it over HTTP, to see what survives a crash
 * and who holds a project. Each test gets a fresh home folder, and `startHost` waits for the
 * printed address before it hands out `ask`. Processes are collected in `programs`, so that the
 * cleanup ends them even when a test fails halfway.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { exists } from '#core/files';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { runProgram } from '#system/run-program';

let home: AgentHome;
let folder: string;
let programs: ChildProcess[];
beforeEach(async () => {
  home = await createAgentHome();
  folder = home.path('sky');
  programs = [];
});
afterEach(async () => {
  // The processes have to be gone before their home folder is removed.
  await Promise.all(programs.map((program) => end(program, 'SIGKILL')));
  await home.remove();
});

test('what was written is still there after a crash', async () => {
  const { program, ask } = await startHost();
  await ask('POST', 'api/cards', { content: 'Why is the sky blue?' });
  const { tag, board } = await ask('GET', 'api/state');
  expect(board.nodes).toMatchObject([{ content: 'Why is the sky blue?' }]);
  // A client that sends the tag it already knows is told that nothing changed, and gets no board.
  expect(await ask('GET', `api/state?known=${tag}`)).toEqual({ unchanged: true, tag });
  // SIGKILL cannot be handled, so the host has no chance to save anything on its way out.
  await end(program, 'SIGKILL');

  // Searching in `HEAD` shows that the card was committed, not merely written to the working
  // folder.
  const search = ['-C', folder, 'grep', 'sky blue', 'HEAD', '--', 'yarex'];
  const committed = await runProgram('git', search, { env: home.environment });
  expect(String(committed)).toContain('Why is the sky blue?');
  const again = await startHost();
  expect((await again.ask('GET', 'api/state')).board).toEqual(board);
});

test('a project belongs to one host, until that opens another one or ends', async () => {
  const { program, ask } = await startHost();
  // The second host prints its complaint and ends without an address, which `startHost` turns into
  // this error.
  await expect(startHost()).rejects.toThrow(`正被进程 ${program.pid} 使用`);
  const opened = await ask('POST', 'api/projects', { parent: home.directory, name: 'sea' });
  expect(opened).toEqual({ directory: home.path('sea') });
  const { current, projects } = await ask('GET', 'api/projects');
  expect([current, ...projects.map(({ name }: { name: string }) => name)]).toEqual([
    home.path('sea'),
    'sea',
    'sky',
  ]);
  // Opening `sea` moves the lock: `sky` is free again while the same process goes on.
  expect([await isHeld('sky'), await isHeld('sea')]).toEqual([false, true]);
  expect(await end(program, 'SIGTERM')).toBe(0);
  expect(await isHeld('sea')).toBe(false);
});

function isHeld(project: string): Promise<boolean> {
  return exists(home.path(`${project}/.sylvent/host.lock`));
}

/** As a user starts it, on the folder `sky`. Fails with what it says when it cannot start. */
async function startHost() {
  const program = spawn(process.execPath, ['src/host/start.ts', folder], {
    env: { ...home.environment, SYLVENT_PORT: '0' },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  programs.push(program);
  // Reading starts right away, so that a full pipe cannot stall the program and no early message
  // is lost.
  const complaint = text(program.stderr);
  // Port 0 lets the system choose a free port, so the address is known only from this output. The
  // loop ends without one when the program closes its output.
  for await (const line of createInterface(program.stdout)) {
    const [url] = line.match(/http:\S+/) ?? [];
    if (url) return { program, ask: createPage(url) };
  }
  throw new Error(await complaint);
}

function createPage(url: string) {
  // biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
  return async (method: string, path: string, body?: object): Promise<any> => {
    const headers = { 'content-type': 'application/json' };
    // Address and path are simply joined, so the printed address must end in a slash. Without a
    // body `JSON.stringify` gives undefined, and the request is sent with none.
    const response = await fetch(url + path, { method, headers, body: JSON.stringify(body) });
    if (!response.ok) throw new Error(await response.text());
    return response.json();
  };
}

async function end(program: ChildProcess, signal: NodeJS.Signals): Promise<number | null> {
  // A process that has already ended does not emit `exit` again, and waiting for it would never
  // finish.
  if (program.exitCode === null && program.signalCode === null) {
    program.kill(signal);
    await once(program, 'exit');
  }
  // Null when a signal ended the process; 0 after SIGTERM therefore means that the host shut down
  // by itself.
  return program.exitCode;
}
