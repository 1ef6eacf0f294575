/*
 * Works out the command, arguments and environment for a run of Codex, the session to talk to it
 * through, and a description of how it was started. planRun lets resolveOptions settle the open
 * options first, and the other steps read from that result. Whether the program takes only a
 * single prompt decides two things together: whether there is a session and which kind of
 * arguments is made.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentInvocation, AgentOptions } from '#agent/agent-run';
import { cacheEnvironment, childEnvironment, mirrorEnvironment } from '#agent/child-environment';
import {
  type AppServerSession,
  createCodexAppServerSession,
} from '#agent/codex/app-server-session';
import { clientInfo } from '#agent/codex/client-info';
import { appServerArgs, cliArgs } from '#agent/codex/command';
import { isLegacyExecStub } from '#agent/codex/exec-stub';
import { prepareModelCatalogArgs } from '#agent/codex/model-catalogue';
import { cliCommand } from '#agent/codex/program';
import { resolveSandboxCapability } from '#agent/sandbox/sandbox-backends';
import type { AgentProgram } from './agent-process.ts';
import { type ResolvedOptions, resolveOptions } from './resolve-options.ts';
import { toolServerVariables } from './tool-server-variables.ts';

/** What a run of Codex is started with. */
export interface RunPlan {
  readonly program: AgentProgram;
  /** Null for a program that knows no sessions and takes a single prompt. */
  readonly session: AppServerSession | null;
  /**
   * Tells the command and arguments, but leaves out the environment, which holds the tokens.
   */
  readonly invocation: AgentInvocation;
}

/** Decides how Codex is started, and creates the folders that the run needs. */
export async function planRun(given: AgentOptions): Promise<RunPlan> {
  const options = await resolveOptions(given);
  const { workspace, directory, cache, codexEnvironment } = options;
  // The program has `workspace` as its working directory and could not start in a folder that is
  // missing. `cache` may be absent; folders that exist already do no harm, as `recursive` accepts
  // them.
  for (const folder of [directory, workspace, cache]) {
    if (folder) await mkdir(folder, { recursive: true });
  }
  // The resolved environment is asked, not the given one, because its SYLVENT_CODEX may come from
  // the connection.
  const takesOnePrompt = await isLegacyExecStub(codexEnvironment.SYLVENT_CODEX);
  const session = takesOnePrompt ? null : createSession(options);
  const { command, prefix } = cliCommand(codexEnvironment);
  const args = [...prefix, ...(await turnArgs(options, { takesOnePrompt }))];
  const env = await programEnvironment(options);
  return {
    program: { command, args, cwd: workspace, env },
    session,
    invocation: describeInvocation(options, { command, args }),
  };
}

/** The file in the run's folder that holds the final reply. */
export function replyPath(directory: string): string {
  // turnArgs passes this path to a program that takes one prompt, so whoever reads the reply must
  // get the path from here too.
  return join(directory, 'message.md');
}

function createSession(options: ResolvedOptions): AppServerSession {
  const { isReading, network = false, access, systemInstructions, writableRoots } = options;
  const { canDenyRead } = resolveSandboxCapability(process.platform, options.sandboxBackend);
  // The fields after the spread replace options of the same name. Full access brings the network
  // with it unless the run only reads: with access 'full', `isReading` true and `network` left
  // out, the result is false. A run that only reads also gets no further folders to write to.
  return createCodexAppServerSession({
    ...options,
    clientInfo,
    canDenyRead,
    prompt: options.userPrompt || options.prompt,
    developerInstructions: systemInstructions,
    reading: isReading,
    network: network || (!isReading && access === 'full'),
    extraDirs: isReading ? [] : writableRoots,
  });
}

async function turnArgs(
  options: ResolvedOptions,
  { takesOnePrompt }: { takesOnePrompt: boolean },
): Promise<string[]> {
  const { canvas, compute, connection, environment, web, codexEnvironment } = options;
  // Shared by both ways to start. A server is named only if its options were given, so an absent
  // one leaves no key behind.
  const settings = {
    ...options,
    servers: {
      ...(canvas && { canvas: canvas.script }),
      ...(compute && { compute: compute.script }),
    },
    webSearch: web.isNative,
    loginShell: !environment.SYLVENT_RUNTIME,
    connection: connection?.config,
  };
  const catalogue = await prepareModelCatalogArgs(codexEnvironment, connection);
  const withoutSubagents = ['--disable', 'multi_agent', '--disable', 'multi_agent_v2'];
  // Work on a manuscript is done without subagents, which takes both switches.
  const end = canvas?.manuscript ? withoutSubagents : [];
  if (!takesOnePrompt) return [...(await appServerArgs(settings)), ...catalogue, ...end];
  const args = await cliArgs({ ...settings, messagePath: replyPath(options.directory) });
  // With the arguments a, b, p and a catalogue c this gives a, b, c, p, so the last argument stays
  // behind the catalogue; `end` follows it if there is anything in it.
  return [...args.slice(0, -1), ...catalogue, ...args.slice(-1), ...end]; // the prompt's place is last
}

async function programEnvironment(options: ResolvedOptions): Promise<NodeJS.ProcessEnv> {
  const { environment, cache, downloadSource: source, mirrors, connection } = options;
  // Later entries win. The variables for the servers of tools must come after the environment of
  // the host, so that their values, even empty ones, replace the host's; those of the connection
  // override all the others.
  return {
    ...(await childEnvironment(environment)),
    ...toolServerVariables(options),
    ...(cache && cacheEnvironment(cache)),
    ...mirrorEnvironment({ source, mirrors, environment }),
    ...connection?.env,
  };
}

function describeInvocation(
  options: ResolvedOptions,
  { command, args }: Pick<AgentProgram, 'command' | 'args'>,
): AgentInvocation {
  const { isReading, access, network = false, model, effort, web, canvas, connection } = options;
  const written = access === 'full' ? 'full-access' : 'workspace-write';
  // Takes effect only with a canvas and a `web.host` that is not empty, so here anything but
  // 'search' means 'read'.
  const hostTools = web.host === 'search' ? ['search_web', 'read_page'] : ['read_page'];
  // Optional fields are spread in, so that one without a value has no key at all; the tests ask
  // for `webTools` with `in`.
  return {
    command,
    args: args.filter((argument) => argument !== '-'),
    sandbox: isReading ? 'read-only' : written,
    ...(process.platform === 'win32' && { windowsSandbox: options.sandboxBackend }),
    network,
    ...(model && { model }),
    ...(effort && { effort }),
    webSearch: web.isNative,
    ...(canvas && web.host && { webTools: hostTools }),
    connection: connection?.label ?? 'ChatGPT 订阅',
  };
}
