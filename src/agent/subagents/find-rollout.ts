import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

export interface RolloutSearch {
  /** When the thread began, or a turn of it. */
  readonly startedAt?: string | null;
  /** How many of the newest days are searched when that is not known. */
  readonly days?: number;
}

/**
 * The file in which Codex logs a thread. It lies in the folder of the day on which the thread
 * began, however many days later it goes on.
 */
export async function findRollout(
  sessions: string,
  thread: string,
  { startedAt, days = 3 }: RolloutSearch = {},
): Promise<string | null> {
  const find = async (folders: readonly string[]) => {
    for (const folder of folders) {
      const name = (await list(folder)).find((each) => each.endsWith(`-${thread}.jsonl`));
      if (name) return join(folder, name);
    }
    return null;
  };
  const start = Date.parse(startedAt ?? '');
  const known = [creationTime(thread), start].filter(Number.isFinite).flatMap(daysAround);
  const file = await find(known.map((day) => join(sessions, day)));
  return file ?? (Number.isNaN(start) ? find(await newestDays(sessions, days)) : null);
}

/** Codex gives its threads ids of version 7, which begin with the milliseconds since 1970. */
function creationTime(thread: string): number {
  const [, high = '', low = ''] = /^([0-9a-f]{8})-([0-9a-f]{4})-7/.exec(thread) ?? [];
  return Number.parseInt(high + low, 16);
}

/** The folders have local dates, which differ from the UTC date by a day at most. */
function daysAround(time: number): string[] {
  const dates = [0, -1, 1].map((days) => new Date(time + days * 24 * 60 * 60 * 1000));
  return dates.map((date) => date.toISOString().slice(0, 10).replaceAll('-', '/'));
}

/** Each level of folders has dates as names: years, months, days. */
async function newestDays(sessions: string, limit: number): Promise<string[]> {
  let folders = [sessions];
  for (const _ of ['years', 'months', 'days']) {
    const lists = folders.map(async (folder) => {
      const names = (await list(folder)).filter((name) => /^\d+$/.test(name));
      return names.map((name) => join(folder, name));
    });
    folders = (await Promise.all(lists)).flat().sort().reverse().slice(0, limit);
  }
  return folders;
}

async function list(directory: string): Promise<string[]> {
  return readdir(directory).catch(() => []); // what cannot be read holds nothing that can be followed
}
