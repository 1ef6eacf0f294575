import { hostname, uptime } from 'node:os';
import { codeOf } from '#base/failure';

/** Names a process among those of all machines, also after a restart gave its number to another. */
export interface ProcessIdentity {
  readonly pid: number;
  readonly host: string;
  /** When its machine was started, in seconds. */
  readonly boot: number;
}

export function thisProcess(): ProcessIdentity {
  return { pid: process.pid, host: hostname(), boot: Math.round(Date.now() / 1000 - uptime()) };
}

/** Whether it is certain that a process runs no more: of another machine nobody can tell. */
export function isGone({ pid, host, boot }: Partial<ProcessIdentity>): boolean {
  const here = thisProcess();
  if (host !== here.host || !boot || !pid) return false;
  const hasRestarted = Math.abs(boot - here.boot) > 60; // clocks are set right now and then
  return hasRestarted || !isAlive(pid);
}

export function isAlive(pid: number): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 0) return false; // 0 and below would ask for groups
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codeOf(error) === 'EPERM'; // it runs as another user
  }
}
