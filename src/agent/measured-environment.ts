import { readFile } from 'node:fs/promises';
import { availableParallelism, cpus, release, totalmem } from 'node:os';
import { join } from 'node:path';
import { LruMap } from '#base/lru-map';
import { remember } from '#base/remember';
import { settleAll } from '#base/settle-all';
import type { Environment } from '#config/user-paths';
import { runProgram } from '#system/run-program';
import { childEnvironment, type MirrorOptions, mirrorEnvironment } from './child-environment.ts';
import { cliCommand } from './codex/program.ts';

/** Where and with what an experiment ran, as its record keeps it. */
export interface MeasuredEnvironment {
  readonly platform: string;
  readonly arch: string;
  readonly osRelease: string;
  readonly cpu: string | null;
  readonly cpuCount: number;
  readonly memoryBytes: number;
  readonly node: string;
  /** What Codex says of its version. */
  readonly cli: string | null;
  /** Only where the desktop found none. */
  readonly developerTools?: false;
  readonly mirrors?: Readonly<Record<string, string>>;
  /** What the application's own tools are. */
  readonly runtime: unknown;
}

export async function measureEnvironment(
  environment: Environment = process.env,
  { source, mirrors }: Omit<MirrorOptions, 'environment'> = {},
): Promise<MeasuredEnvironment> {
  const downloads = Object.entries(mirrorEnvironment({ source, mirrors, environment })).map(
    ([name, address]) => [name, withoutPassword(address)],
  );
  const [cli, runtime] = await settleAll([readVersion(environment), readRuntime(environment)]);
  return {
    platform: process.platform,
    arch: process.arch,
    osRelease: release(),
    cpu: cpus()[0]?.model ?? null,
    cpuCount: availableParallelism(),
    memoryBytes: totalmem(),
    node: process.version,
    cli,
    ...(environment.SYLVENT_NO_DEVELOPER_TOOLS && { developerTools: false }),
    ...(downloads.length > 0 && { mirrors: Object.fromEntries(downloads) }),
    runtime,
  };
}

/** By command: a program does not change while the application runs. */
const versions = new LruMap<string, Promise<string | null>>(16);

function readVersion(environment: Environment): Promise<string | null> {
  const { command, prefix } = cliCommand(environment);
  return remember(versions, [command, ...prefix].join(' '), async () => {
    const env = await childEnvironment(environment);
    try {
      const output = await runProgram(command, [...prefix, '--version'], { env, timeout: 10_000 });
      return output.toString().trim() || null;
    } catch {
      return null; // the record says that there is none, which holds up no experiment
    }
  });
}

async function readRuntime({ SYLVENT_RUNTIME: runtime }: Environment): Promise<unknown> {
  try {
    return runtime ? JSON.parse(await readFile(join(runtime, 'runtime.json'), 'utf8')) : null;
  } catch {
    return null;
  }
}

/** Records are shared with others. */
function withoutPassword(address: string): string {
  return address.replace(/(?<=:\/\/)[^/]*@/, '');
}
