import { failure } from '#base/failure';
import { shareReadings } from '#base/share-readings';
import { runProgram } from '#system/run-program';

export interface ProcessRow {
  readonly pid: number;
  readonly parentId: number;
  readonly groupId: number;
  /** The time of its start, which tells it from an earlier process of the same number. */
  readonly identity: string;
  readonly memoryBytes: number;
  readonly cpuPercent: number;
}

export type ProcessTable = ReadonlyMap<number, ProcessRow>;

const timeout = 10_000;
const columns = 'pid=,ppid=,pgid=,rss=,pcpu=,stat=,lstart=';
// A state of Z is a process that has ended: where nobody collects it, it stays in the table for good.
const rowPattern = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\d+)\s+([\d.]+)\s+[^Z\s]\S*\s+(.*\S)/;

/** All that runs on this computer, but for its first process. */
export const processTable = shareReadings(async (): Promise<ProcessTable> => {
  const env = { ...process.env, TZ: 'UTC', LC_ALL: 'C' }; // wherever the user travels
  const output = await runProgram('ps', ['-axo', columns], { env, timeout });
  const rows = output.toString().split('\n').flatMap(readRow);
  if (rows.length === 0) throw failure('E_PROGRAM', 'ps named no process');
  return new Map(rows.map((row) => [row.pid, row]));
});

function readRow(line: string): ProcessRow[] {
  const [, pid, parentId, groupId, kibibytes, cpuPercent, identity] = rowPattern.exec(line) ?? [];
  if (!identity || Number(pid) <= 1) return [];
  return [
    {
      pid: Number(pid),
      parentId: Number(parentId),
      groupId: Number(groupId),
      identity,
      memoryBytes: Number(kibibytes) * 1024,
      cpuPercent: Number(cpuPercent),
    },
  ];
}
