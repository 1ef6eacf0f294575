/*
 * Turns the options of a run into arguments for Codex, either for an app server or for a single
 * `exec` turn. Both ways first let `chooseSandbox` settle the backend, its capability and the
 * access. Where the sandbox can deny reading, a permission profile follows; otherwise the plain
 * sandbox settings do. The settled values are spread over the options, so they win over what was
 * asked for. `turnSettings` then adds what both ways share.
 */
import type { AgentAccess } from '#agent/agent-run';
import { type ProfileOptions, permissionArgs } from '#agent/sandbox/permission-profile';
import { pathsOf } from '#agent/sandbox/platform-paths';
import {
  chooseSandboxBackend,
  resolveSandboxCapability,
  type SandboxCapability,
  type WindowsSandboxChoice,
  type WindowsSandboxLevel,
  windowsSandboxArgs,
} from '#agent/sandbox/sandbox-backends';
import { failure } from '#base/failure';
import { type McpServerScripts, mcpServerArgs } from './mcp-servers.ts';
import { codexSetting, withoutExtensions, withoutInstructions } from './setting.ts';

/**
 * `full` is left out because callers ask for it through `access`, and `chooseSandbox` decides
 * whether it is granted.
 */
export interface CodexOptions extends Omit<ProfileOptions, 'full'>, WindowsSandboxChoice {
  readonly model?: string | null;
  readonly servers?: McpServerScripts;
  /** Lets Codex read the instructions for agents that lie in the project and the user's home. */
  readonly allowProjectDoc?: boolean;
  readonly effort?: string;
  /** Codex's own. */
  readonly webSearch?: boolean;
  /** A login shell makes a `PATH` of its own, on which the application's tools come last. */
  readonly loginShell?: boolean;
  /** `key=value` lines that lead to the model. */
  readonly connection?: readonly string[];
  /** No commands at all. */
  readonly readOnly?: boolean;
  /**
   * `read` makes the sandbox read-only but keeps the shell tools, which `turnSettings` disables
   * for `readOnly` alone.
   */
  readonly access?: AgentAccess;
  /** How many may work at the same time. */
  readonly subagents?: number;
}

/** For a session over standard input, which brings the prompt and where to work. */
export async function appServerArgs(options: CodexOptions): Promise<string[]> {
  const { model, network = false } = options;
  const sandbox = chooseSandbox(options);
  return [
    ...['app-server', '--listen', 'stdio://'],
    ...withoutExtensions,
    ...(sandbox.capability.canDenyRead
      ? await permissionArgs({ ...options, ...sandbox })
      : codexSetting('sandbox_workspace_write.network_access', network)),
    ...turnSettings(options, sandbox),
    ...(model ? codexSetting('model', model) : []),
  ];
}

export interface ExecOptions extends CodexOptions {
  /** The file that gets the final reply. */
  readonly messagePath: string;
  /**
   * Ignored where the sandbox cannot deny reading: the turn then starts a new thread.
   */
  readonly resumeSessionId?: string | null;
  readonly images?: readonly string[];
}

/** For a single turn with the prompt on standard input. */
export async function cliArgs(options: ExecOptions): Promise<string[]> {
  const { workspace, messagePath, allowProjectDoc, images = [], model } = options;
  const sandbox = chooseSandbox(options);
  // Holds the id itself, or something falsy for null, an empty id or a restricted sandbox. With
  // the id `a` the list has `exec resume` near its start and ends in `a -`; without one, `--color`
  // and `--cd` are given instead.
  const resumed = sandbox.capability.canDenyRead && options.resumeSessionId;
  return [
    ...['--ask-for-approval', 'never', 'exec'],
    ...(resumed ? ['resume'] : []),
    '--ignore-user-config',
    ...(allowProjectDoc ? [] : ['--ignore-rules']),
    '--skip-git-repo-check',
    ...withoutExtensions,
    ...(sandbox.capability.canDenyRead
      ? await permissionArgs({ ...options, ...sandbox })
      : restrictedArgs(options, sandbox)),
    '--json',
    ...(resumed ? [] : ['--color', 'never', '--cd', workspace]),
    ...['--output-last-message', messagePath],
    ...turnSettings(options, sandbox),
    ...images.flatMap((image) => ['--image', image]),
    ...(model ? ['--model', model] : []),
    ...(resumed ? [resumed] : []),
    '-',
  ];
}

/**
 * What was decided once for a run, so that the profile, the restricted arguments and the Windows
 * settings agree.
 */
interface Sandbox {
  readonly backend: WindowsSandboxLevel;
  readonly capability: SandboxCapability;
  readonly readOnly: boolean;
  readonly full: boolean;
  readonly writableRoots: readonly string[];
}

/**
 * Throws for full access that the sandbox cannot support, before any argument is built.
 */
function chooseSandbox({ access, platform = process.platform, ...options }: CodexOptions): Sandbox {
  const backend = chooseSandboxBackend(options);
  const capability = resolveSandboxCapability(platform, backend);
  const readOnly = options.readOnly || access === 'read';
  // Read-only wins: `readOnly` together with `access: 'full'` gives no full access and no error.
  const full = !readOnly && access === 'full';
  if (full && !capability.canDenyRead) {
    throw failure(
      'E_INPUT',
      '当前处于 Windows 受限沙箱模式，无法开启完全权限。请先启用完整沙箱，或改用自动审核、只读权限。',
    );
  }
  // Reading alone leaves no writable roots, even if some were named. Otherwise `D:\data`, an empty
  // string and `D:\data\` come out as one root.
  const writableRoots = readOnly ? [] : pathsOf(platform).absolute(options.writableRoots ?? []);
  return { backend, capability, readOnly, full, writableRoots };
}

/** For a sandbox that knows no permission profiles. */
function restrictedArgs(
  { cache, network = false }: CodexOptions,
  { readOnly, writableRoots }: Sandbox,
): string[] {
  // The cache is kept apart from the roots, so it goes first and is passed as it was written.
  const folders = cache ? [cache, ...writableRoots] : writableRoots;
  return [
    ...['--sandbox', readOnly ? 'read-only' : 'workspace-write'],
    ...folders.flatMap((folder) => ['--add-dir', folder]),
    ...codexSetting('sandbox_workspace_write.network_access', network),
  ];
}

/**
 * Web search, login shell and subagents add nothing at their defaults, which leaves Codex's own
 * settings in force. `readOnly` is the option as given, not the settled value in `Sandbox`.
 */
function turnSettings(
  {
    allowProjectDoc = false,
    effort,
    webSearch = true,
    loginShell = true,
    subagents = 0,
    readOnly = false,
    platform = process.platform,
    connection = [],
    servers = {},
  }: CodexOptions,
  { backend }: Sandbox,
): string[] {
  return [
    ...(allowProjectDoc ? [] : withoutInstructions),
    ...(effort ? codexSetting('model_reasoning_effort', effort) : []),
    ...(webSearch ? [] : codexSetting('web_search', 'disabled')),
    ...(loginShell ? [] : codexSetting('allow_login_shell', false)),
    ...codexSetting('shell_environment_policy.ignore_default_excludes', false), // keys and tokens
    ...(subagents > 0 ? codexSetting('agents.max_concurrent_threads_per_session', subagents) : []),
    ...(readOnly ? ['--disable', 'shell_tool', '--disable', 'unified_exec'] : []),
    ...(platform === 'win32' ? windowsSandboxArgs(backend) : []),
    ...connection.flatMap((line) => ['--config', line]),
    ...mcpServerArgs(servers),
  ];
}
