import { execFile } from 'node:child_process';
import { promisify, stripVTControlCharacters } from 'node:util';
import { childEnvironment } from '#agent/child-environment';
import { cliCommand } from '#agent/codex/program';
import { codeOf } from '#base/failure';
import type { Environment } from '#config/user-paths';

export interface CliAnswer {
  readonly ok: boolean;
  /** All that it printed, without colours. */
  readonly text: string;
  /** There is no such program. */
  readonly missing: boolean;
}

const run = promisify(execFile); // `runProgram` leaves out what a program says on its error output
const killMs = 400;

/** Asks Codex for one short answer. However it ends, that is an answer as well. */
export async function runCli(
  environment: Environment,
  args: readonly string[],
  timeout = 15_000,
): Promise<CliAnswer> {
  const { command, prefix } = cliCommand(environment);
  const env = await childEnvironment(environment);
  try {
    const asked = run(command, [...prefix, ...args], { env, timeout, windowsHide: true });
    const killTimer = setTimeout(() => asked.child.kill('SIGKILL'), timeout + killMs).unref();
    const output = await asked.finally(() => clearTimeout(killTimer));
    return { ok: true, text: textOf(output), missing: false };
  } catch (error) {
    return { ok: false, text: textOf(Object(error)), missing: isMissingProgram(error) };
  }
}

export function isMissingProgram(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '');
}

function textOf({ stdout = '', stderr = '' }: { stdout?: string; stderr?: string }): string {
  return stripVTControlCharacters(`${stdout}\n${stderr}`).trim();
}
