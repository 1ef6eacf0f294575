import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { addAbortSignal } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { childEnvironment } from '#agent/child-environment';
import { cliCommand, codexHome, isScriptEntry } from '#agent/codex/program';
import { codexSetting } from '#agent/codex/setting';
import { anyOf } from '#base/any-of';
import type { Environment } from '#config/user-paths';
import { askForModels } from './ask-for-models.ts';
import type { CatalogModel } from './catalog-model.ts';

export interface FetchedModels {
  readonly models: readonly CatalogModel[];
  /** Codex did not reach its service: these may be the models that every Codex knows. */
  readonly remoteFailed: boolean;
  readonly authExpired: boolean;
}

interface FetchOptions {
  /** Has Codex renew its sign-in first. */
  readonly refreshToken?: boolean;
  readonly timeoutMs?: number;
}

const logLimit = 16 * 1024;

/** Asks a Codex started for this one question. Never fails: there are no models then. */
export async function fetchModelsFromCodex(
  environment: Environment,
  { refreshToken = false, timeoutMs = 18_000 }: FetchOptions = {},
): Promise<FetchedModels> {
  const deadline = AbortSignal.timeout(timeoutMs);
  const chosen = environment.SYLVENT_CODEX ?? '';
  const isScript = isScriptEntry(chosen);
  let models: readonly CatalogModel[] = [];
  let log = '';
  try {
    const renewSignIn = refreshToken && !isScript && (await supportsAuthStatusRpc(chosen));
    const codex = await startCodex(environment, { isScript, deadline });
    codex.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (log.length < logLimit) log += text;
    });
    models = await askForModels(codex, { renewSignIn });
  } catch {
    // it could not start, ended early or took too long
  }
  await nextTurn(); // what it logged before its answer can arrive just after it
  const told = isScript ? '' : log;
  return {
    models,
    remoteFailed: deadline.aborted || remoteFailure.test(told),
    authExpired: signInRefusal.test(told),
  };
}

/**
 * Whether a program answers `getAuthStatus`. Small scripts that stand in for Codex do not always,
 * and would be waited for in vain.
 */
export async function supportsAuthStatusRpc(path: string): Promise<boolean> {
  if (isScriptEntry(path.toLowerCase())) return false;
  try {
    if ((await stat(path)).size > 256 * 1024) return true;
    const text = await readFile(path, 'utf8');
    return !text.startsWith('#!') || text.includes('\0') || text.includes('getAuthStatus');
  } catch {
    return true; // the application's own, or one on the `PATH`
  }
}

/** It ends when its input does, and at the latest at the deadline. */
async function startCodex(
  environment: Environment,
  { isScript, deadline }: { isScript: boolean; deadline: AbortSignal },
): Promise<ChildProcessWithoutNullStreams> {
  const { command, prefix } = cliCommand(environment);
  const settings = [
    ...codexSetting('features.apps', false),
    ...codexSetting('features.plugins', false),
  ];
  const args = ['app-server', ...(isScript ? [] : settings), '--listen', 'stdio://'];
  const env = await childEnvironment(environment);
  const codex = spawn(command, [...prefix, ...args], {
    cwd: codexHome(environment),
    env: isScript ? env : { ...env, RUST_LOG: environment.RUST_LOG || 'warn' },
    signal: deadline,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  addAbortSignal(deadline, codex.stdout); // what it started can hold its output open
  codex.on('error', () => {}); // its output ends as well
  codex.stdin.on('error', () => codex.stdout.destroy());
  return codex;
}

// Codex answers all the same when its service does not, and says so in its log only.
const remoteFailure = anyOf(
  'failed to refresh available models',
  'failed to refresh token',
  'model catalog refresh.*(failed|timed out)',
  'model catalog refresh blocked',
);
/** With a capital: without a network it "failed to refresh token". A 5xx is no refusal either. */
const signInRefusal = /token_expired|Failed to refresh token(?!.*5\d\d [A-Z])|auth error:\s*401/;
