import { Failure } from '#base/failure';
import { findLauncher } from './run-program/launcher.ts';
import { type ProgramOptions, streamChild } from './run-program/stream-child.ts';

export type { ProgramOptions } from './run-program/stream-child.ts';

/** `E_PROGRAM`: it could not start or ended badly; `L_RESOURCE_LIMIT`: it ran or printed too long. */
export class ProgramFailure extends Failure {
  /** Null when the program never started or was ended from outside. */
  declare readonly exitCode: number | null;
  declare readonly stderr: string;
}

/** Runs a program to its end, without a shell, and returns what it printed. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { maxBuffer = 16 * 1024 * 1024, ...options }: ProgramOptions & { maxBuffer?: number } = {},
): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of streamProgram(program, args, options)) {
    size += chunk.length;
    if (size > maxBuffer) throw limitFailure(`${program} printed more than ${maxBuffer} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}

/**
 * What a program prints, as it prints it; fails after the last chunk when the program failed.
 * Whoever stops reading ends the program, and goes on once it is gone.
 */
export async function* streamProgram(
  program: string,
  args: readonly string[],
  options: ProgramOptions = {},
): AsyncGenerator<Buffer> {
  const launcher = findLauncher();
  const end = yield* launcher
    ? launcher.stream(program, args, options)
    : streamChild(program, args, options);
  const { exitCode, stderr, error, timedOut } = end;
  if (timedOut) throw limitFailure(`${program} ran longer than ${options.timeout} ms`);
  await options.input; // where this failed, the program was ended for it
  if (error || exitCode !== 0) {
    const message = stderr.trim() || error?.message || `${program} ended with ${exitCode}`;
    throw new ProgramFailure('E_PROGRAM', message, { exitCode, stderr, cause: error });
  }
}

function limitFailure(message: string): ProgramFailure {
  return new ProgramFailure('L_RESOURCE_LIMIT', message, { exitCode: null, stderr: '' });
}
