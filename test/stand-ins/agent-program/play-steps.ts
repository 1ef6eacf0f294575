import { spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import type { AgentStep } from '#stand-ins/agent-program';

/** Does what the test has told the agent to; `printOutput` is how it tells of a command. */
export async function playSteps(
  printOutput: (pieces: Iterable<string>) => void = () => {},
): Promise<void> {
  const steps: AgentStep[] = JSON.parse(process.env.AGENT_STEPS ?? '[]');
  for (const step of steps) {
    if (step.kind === 'print') process.stdout.write(step.text);
    if (step.kind === 'output') {
      printOutput(Array.from({ length: step.pieces }, () => `${'x'.repeat(step.pieceSize - 1)}\n`));
    }
    if (step.kind === 'leave') {
      spawn('sh', ['-c', step.text], { detached: true, stdio: 'ignore' }).unref();
    }
    if (step.kind === 'pause') await wait(step.ms);
    if (step.kind === 'exit') process.exit(step.code);
  }
}
