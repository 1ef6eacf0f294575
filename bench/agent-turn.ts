/**
 * What a turn costs whose agent prints 50 MB of command output in 10,000 events.
 * Run: node bench/agent-turn.ts
 */
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { startAgent } from '#agent/start-agent';
import { createAgentHome } from '#stand-ins/agent-home';
import { type AgentStep, printsOutput, scriptAgent } from '#stand-ins/agent-program';

const pieceSize = 5_000;

await measure('nothing', []);
await measure('one command', [printsOutput(10_000, { pieceSize })]);
await measure('a hundred commands', Array(100).fill(printsOutput(100, { pieceSize })));

async function measure(name: string, steps: readonly AgentStep[]): Promise<void> {
  const home = await createAgentHome();
  const megabytes = () => Math.round(process.memoryUsage.rss() / 1e6);
  // Taken anew for each measure, because the resident memory of the whole process also holds what
  // earlier measures left behind; the peak means something only beside its own start.
  const before = megabytes();
  let peak = before;
  // The timer shares the thread with the work, so no sample is taken during a pause. Memory that
  // is taken and given back within one pause does not show in the peak.
  const watch = setInterval(() => {
    peak = Math.max(peak, megabytes());
  }, 10);
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  try {
    const { done } = await startAgent({
      workspace: home.path('project'),
      directory: home.path('run'),
      prompt: 'Go',
      environment: home.environment,
      connection: scriptAgent(steps),
    });
    const { status } = await done;
    const time = (performance.now() - start).toFixed(0);
    // The monitor counts in nanoseconds, hence the division by 1e6.
    const pause = (delay.max / 1e6).toFixed(0);
    console.log(`${name}: ${status} in ${time} ms, longest pause ${pause} ms`);
    console.log(`  memory ${before} MB before, at most ${peak} MB`);
  } finally {
    // An interval that still runs would keep the process alive after the last measure.
    clearInterval(watch);
    delay.disable();
    await home.remove();
  }
}
