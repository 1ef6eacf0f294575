import { statfs } from 'node:fs/promises';
import { availableParallelism, totalmem } from 'node:os';
import { availableMemory, safetyShare, toGb } from '#core/available-memory';

/** What this computer offers a run now; null is unknown. */
export interface LocalResources {
  readonly memoryTotalGb: number;
  readonly memoryAvailableGb: number;
  /** What a run may take of it. */
  readonly memorySafetyLineGb: number;
  readonly cpus: number;
  /** That speak CUDA. */
  readonly gpus: number | null;
  readonly diskFreeGb: number | null;
}

/** `directory` lies on the disk that the run will write to. */
export async function localResources(
  environment: Readonly<Record<string, string | undefined>>,
  directory: string,
): Promise<LocalResources> {
  const available = await availableMemory(environment);
  const disk = await statfs(directory).catch(() => null); // an unknown size holds no run up
  return {
    memoryTotalGb: toGb(totalmem()),
    memoryAvailableGb: toGb(available),
    memorySafetyLineGb: toGb(available * safetyShare),
    cpus: availableParallelism(),
    gpus: process.platform === 'darwin' ? 0 : null,
    diskFreeGb: disk && toGb(disk.bavail * disk.bsize),
  };
}
