/*
 * Starts the program of an agent and returns a handle at once, while the run goes on behind it. A
 * connection with a driver of its own is passed to `startCliAgent`; otherwise the run is planned,
 * its logs are opened, the process is started, and a dialogue is chosen by whether there is a
 * session. Handle, process and logs are shared as one `Run`, which `followRun` accompanies until
 * it settles `done`.
 */
import { failure } from '#base/failure';
import { readNumber } from '#base/read-number';
import { createRunClock } from '#config/power-state';
import type { Environment } from '#config/user-paths';
import type { AgentHandle, AgentOptions, AgentRunResult } from './agent-run.ts';
import { writeLive } from './live-file.ts';
import { readMonitorSettings } from './run-monitor.ts';
import { AgentProcess } from './start-agent/agent-process.ts';
import { createPromptDialogue, createSessionDialogue } from './start-agent/dialogue.ts';
import { followRun } from './start-agent/follow-run.ts';
import { planRun, replyPath } from './start-agent/plan-run.ts';
import { createHandle, openLogs, type Run } from './start-agent/run.ts';
import { Transcript } from './transcript/transcript.ts';

/** Sets an agent to work. What goes wrong once its program was started stands in the run's result. */
export async function startAgent(options: AgentOptions): Promise<AgentHandle> {
  const { connection, startCliAgent, environment = process.env, power, directory } = options;
  if (connection?.cliDriver) {
    if (!startCliAgent) throw failure('E_INPUT', `这里不能运行 ${connection.cliDriver}。`);
    return startCliAgent(connection.cliDriver, options);
  }
  const { program, session, invocation } = await planRun(options);
  // Opened before the process exists, so that a log that cannot be opened leaves no program
  // running.
  const logs = await openLogs(directory, { printsEvents: !session });
  const { promise: done, resolve } = Promise.withResolvers<AgentRunResult>();
  const startedAt = new Date();
  const agent = new AgentProcess(program);
  const monitoring = readMonitorSettings(environment);
  const handle = createHandle({
    transcript: new Transcript({
      bridgeOrigin: connection?.bridgeOrigin,
      maxNetworkReconnects: readReconnectLimit(environment),
    }),
    startedAt: startedAt.toISOString(),
    invocation,
    pid: agent.pid,
    runClock: createRunClock(startedAt.getTime(), { power, ...monitoring }),
    cancel() {
      // Set first, because the dialogue and the start of the run look at it: a cancelled run is
      // told nothing more, and one not yet begun gets no prompt.
      handle.cancelled = true;
      dialogue.interrupt();
      agent.terminate();
    },
    done,
  });
  const run: Run = { handle, agent, logs };
  const replyFile = replyPath(directory);
  // `cancel` above uses this constant before its line, which works because nothing is awaited in
  // between and the handle is returned only afterwards.
  const dialogue = session
    ? createSessionDialogue(run, { session, replyFile })
    : createPromptDialogue(run, { prompt: options.prompt, replyFile });
  const saveLive = () => writeLive(directory, handle);
  // Not awaited: `done` takes over the outcome of this promise, be it a result or a failure.
  resolve(followRun(run, { ...options, ...monitoring, dialogue, saveLive }));
  return handle;
}

/**
 * Unset, zero and negative values give undefined, which leaves the limit to the transcript.
 */
function readReconnectLimit(environment: Environment): number | undefined {
  const limit = readNumber(environment.SYLVENT_MAX_NETWORK_RECONNECTS) ?? 0;
  return limit > 0 ? limit : undefined;
}
