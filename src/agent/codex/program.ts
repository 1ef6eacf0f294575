import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import { resolveUnpackedPath } from '#core/launch';

/** How Codex is started: `prefix` comes before its own arguments. */
export interface CodexProgram {
  readonly command: string;
  readonly prefix: readonly string[];
}

const codexPackage = '@openai/codex';
const require = createRequire(import.meta.url);

/** Of the Codex that came with the application; null without one. */
export const packagedCodexVersion: string | null = findPackagedVersion();
let packagedProgram: CodexProgram | undefined;

/** The Codex that the user chose, else the application's own, else the one on the `PATH`. */
export function cliCommand({ SYLVENT_CODEX: chosen }: Environment): CodexProgram {
  if (chosen) return isScriptEntry(chosen) ? runScript(chosen) : { command: chosen, prefix: [] };
  packagedProgram ??= findPackagedProgram();
  return packagedProgram;
}

/** Whether a program is a script, which this process's own runtime runs. */
export function isScriptEntry(path: string): boolean {
  return /\.(?:mjs|js|ts)$/.test(path);
}

/**
 * The program that the launcher script of Codex starts. Started directly it needs no second
 * runtime, and shows no console window on Windows.
 */
export function nativeCodex(script: string): string | null {
  const platform = `${process.platform}-${process.arch}`;
  const target = codexTargets[platform];
  if (!target) return null;
  try {
    const manifest = createRequire(script).resolve(`${codexPackage}-${platform}/package.json`);
    const name = process.platform === 'win32' ? 'codex.exe' : 'codex';
    const path = resolveUnpackedPath(join(dirname(manifest), 'vendor', target, 'bin', name));
    return existsSync(path) ? path : null;
  } catch {
    return null; // the launcher can say what is missing
  }
}

/** Lets the Codex of the settings count where the environment names none. */
export function withConfiguredCodex(
  environment: Environment,
  settings: Partial<Pick<Settings, 'connection.cliAgents'>>,
): Environment {
  const path = settings['connection.cliAgents']?.codex?.customPath?.trim();
  return path && !environment.SYLVENT_CODEX ? { ...environment, SYLVENT_CODEX: path } : environment;
}

/**
 * Where Codex keeps its sign-in, its sessions and its settings for Sylvent. The user's own
 * `CODEX_HOME` is another one: what they taught their Codex stays out of the research.
 */
export function codexHome({ SYLVENT_CODEX_HOME, HOME, USERPROFILE }: Environment): string {
  return SYLVENT_CODEX_HOME || join(HOME || USERPROFILE || homedir(), '.sylvent/codex');
}

const codexTargets: Readonly<Record<string, string>> = {
  'darwin-arm64': 'aarch64-apple-darwin',
  'darwin-x64': 'x86_64-apple-darwin',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'linux-x64': 'x86_64-unknown-linux-musl',
  'win32-arm64': 'aarch64-pc-windows-msvc',
  'win32-x64': 'x86_64-pc-windows-msvc',
};

/** Looks at the disk, and so only once. */
function findPackagedProgram(): CodexProgram {
  try {
    const launcher = require.resolve(`${codexPackage}/bin/codex.js`);
    const command = nativeCodex(launcher);
    return command ? { command, prefix: [] } : runScript(launcher);
  } catch {
    return { command: 'codex', prefix: [] };
  }
}

function findPackagedVersion(): string | null {
  try {
    return require(`${codexPackage}/package.json`).version;
  } catch {
    return null;
  }
}

function runScript(script: string): CodexProgram {
  return { command: process.execPath, prefix: [script] };
}
