import { createReadStream } from 'node:fs';
import { appendFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { cutText } from '#base/cut-text';
import { createSerialQueue } from '#base/serial-queue';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { type Person, redact } from './redact.ts';

const KEEP_DAYS = 7;
/** More bytes than any entry takes as a line. */
const lineLimit = 4096;

export interface ErrorLogEntry {
  readonly time: string;
  readonly source: string;
  readonly stage?: string;
  readonly kind?: string;
  readonly status?: number;
  readonly code?: string;
  readonly message: string;
}

export interface ErrorToLog {
  /** `host`, `page` or `desktop`. */
  readonly source?: string | undefined;
  readonly stage?: string | undefined;
  readonly kind?: string | undefined;
  readonly status?: number | undefined;
  readonly code?: string | undefined;
  readonly message: string;
}

interface ErrorLogOptions extends Person {
  readonly directory: string;
  readonly now?: () => number;
  readonly keepDays?: number;
}

export interface ErrorLog {
  readonly directory: string;
  /** Never fails: whatever went wrong before must not be made worse. */
  record(error: ErrorToLog): Promise<void>;
  /** The newest first. */
  recent(limit?: number): Promise<ErrorLogEntry[]>;
}

/** Keeps what went wrong lately, without names and secrets, for users who send it to us. */
export function createErrorLog({
  directory,
  now = Date.now,
  keepDays = KEEP_DAYS,
  ...person
}: ErrorLogOptions): ErrorLog {
  const enqueue = createSerialQueue();
  let prunedOn = '';

  const write = async (time: Date, error: ErrorToLog) => {
    const day = dayOf(time);
    await mkdir(directory, { recursive: true });
    if (day !== prunedOn) await removeBefore(directory, dayOf(time, keepDays - 1));
    prunedOn = day;
    const entry = toEntry(error, { time, person });
    await appendFile(join(directory, `errors-${day}.jsonl`), `${JSON.stringify(entry)}\n`);
  };

  return {
    directory,
    record(error) {
      const time = new Date(now());
      return enqueue(() => write(time, error)).catch(() => {});
    },
    recent: (limit = 20) => enqueue(() => readNewest(directory, limit)),
  };
}

function toEntry(
  { source = 'host', stage, kind, status, code, message }: ErrorToLog,
  { time, person }: { time: Date; person: Person },
): ErrorLogEntry {
  return {
    time: time.toISOString(),
    source: cutText(source, 20),
    ...(stage && { stage: cutText(redact(stage, person), 120) }), // a secret cut in two is not found
    ...(kind && { kind: cutText(kind, 60) }),
    ...(Number.isInteger(status) && { status }),
    ...(code && { code: cutText(code, 60) }),
    message: redact(message, person),
  };
}

async function removeBefore(directory: string, day: string): Promise<void> {
  for (const name of await listDays(directory)) {
    if (name < `errors-${day}.jsonl`) await rm(join(directory, name), { force: true });
  }
}

async function readNewest(directory: string, limit: number): Promise<ErrorLogEntry[]> {
  const entries: ErrorLogEntry[] = [];
  for (const name of (await listDays(directory)).reverse()) {
    if (entries.length >= limit) break;
    const file = join(directory, name);
    const { size } = await stat(file);
    // After a bad day the file is large. The line that this cuts in two counts as unreadable.
    const end = await text(
      createReadStream(file, { start: Math.max(0, size - limit * lineLimit) }),
    );
    entries.push(...end.split('\n').reverse().flatMap(parseLine));
  }
  return entries.slice(0, limit);
}

function parseLine(line: string): ErrorLogEntry[] {
  try {
    return [JSON.parse(line)];
  } catch {
    return []; // a line that was never finished
  }
}

/** The files of the log, the oldest first. */
async function listDays(directory: string): Promise<string[]> {
  const names = (await readdir(directory).catch(nothingIfMissing)) ?? [];
  return names.filter((name) => /^errors-\d{4}-\d\d-\d\d\.jsonl$/.test(name)).sort();
}

function dayOf(time: Date, daysBefore = 0): string {
  return new Date(time.getTime() - daysBefore * 24 * 60 * 60 * 1000).toISOString().slice(0, 10);
}
