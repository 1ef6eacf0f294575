import { freemem } from 'node:os';
import { failure } from '#base/failure';
import { readNumber } from '#base/read-number';
import { shareReadings } from '#base/share-readings';
import { runProgram } from '#system/run-program';

export const GiB = 1024 ** 3;
/** How much of the available memory a run may take. */
export const safetyShare = 0.8;

export function toGb(bytes: number, { digits = 1 } = {}): number {
  return Number((bytes / GiB).toFixed(digits));
}

/** How many bytes programs can still take without others having to make room. */
export async function availableMemory(
  environment: Readonly<Record<string, string | undefined>> = process.env,
): Promise<number> {
  const told = readNumber(environment.SYLVENT_MEMORY_AVAILABLE_MB);
  if (told !== null && told >= 0) return told * 1024 ** 2;
  if (process.platform !== 'darwin') return freemem();
  return readVmStat({ maxAgeMs: 1500 }).catch(() => freemem());
}

/** The system's plain figure leaves out what macOS fills with copies of files. */
const readVmStat = shareReadings(async () => {
  const output = String(await runProgram('vm_stat', [], { timeout: 5000 }));
  const pageSize = Number(/page size of (\d+)/.exec(output)?.[1] ?? 4096);
  const counts = output.matchAll(/^Pages (?:free|inactive|speculative|purgeable):\s+(\d+)/gm);
  const pages = counts.reduce((sum, [, count]) => sum + Number(count), 0);
  if (pages === 0) throw failure('E_PROGRAM', 'vm_stat named no free pages');
  return pages * pageSize;
});
