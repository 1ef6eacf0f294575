import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** How this process was started, and how its own files are packed. */
export interface Launch {
  /** `desktop`: the installed application; `development`: its shell, started from sources. */
  readonly kind: 'desktop' | 'development' | 'cli';
  /** The name of the archive that holds the application's files. */
  readonly archive: string | null;
  /** The variable with which the desktop's executable runs a script instead of the desktop. */
  readonly scriptRuntimeFlag?: Readonly<Record<string, string>>;
}

let launch: Launch = { kind: 'cli', archive: null };

/** For the desktop shell, which calls it before anything else. */
export function setLaunch(told: Launch): void {
  launch = told;
}

export function holderKind(): Launch['kind'] {
  return launch.kind;
}

/** Whoever runs a script with `process.execPath` adds it to the environment. */
export function scriptRuntimeFlag(): Readonly<Record<string, string>> {
  return launch.scriptRuntimeFlag ?? {};
}

/**
 * The path under which an outside program finds one of the application's own files: it cannot
 * read the archive, but what it needs lies unpacked beside it as well.
 */
export function resolveUnpackedPath(target: string | URL): string {
  const path = /^file:/.test(String(target)) ? fileURLToPath(target) : String(target);
  const { archive } = launch;
  const unpacked = path.replace(/[^\\/]+(?=[\\/])/g, (segment) =>
    segment === archive ? `${archive}.unpacked` : segment,
  );
  return existsSync(unpacked) ? unpacked : path;
}
