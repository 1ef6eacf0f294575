import { codexSetting } from '#agent/codex/setting';

/** What a sandbox can do. Whoever decides what an agent may do asks this, never the platform. */
export interface SandboxCapability {
  readonly id: string;
  /** It can keep chosen files from being read. */
  readonly canDenyRead: boolean;
  readonly canBlockNetwork: boolean;
  /** It isolates by changing the access lists of the files themselves. */
  readonly mutatesDiskAcl: boolean;
  readonly isolatesSession: boolean;
}

const complete = {
  canDenyRead: true,
  canBlockNetwork: true,
  mutatesDiskAcl: false,
  isolatesSession: false,
};

export const sandboxCapabilities = {
  seatbelt: { id: 'seatbelt', ...complete },
  linux: { id: 'linux', ...complete },
  'windows-mxc': { id: 'windows-mxc', ...complete },
  'windows-elevated': {
    id: 'windows-elevated',
    ...complete,
    mutatesDiskAcl: true,
    isolatesSession: true,
  },
  'windows-unelevated': {
    id: 'windows-unelevated',
    canDenyRead: false,
    canBlockNetwork: false,
    mutatesDiskAcl: false,
    isolatesSession: false,
  },
} as const satisfies Record<string, SandboxCapability>;

/**
 * `mxc` needs no administrator, `elevated` was set up by one, and `unelevated` is what remains:
 * they are tried in this order.
 */
export type WindowsSandboxLevel = 'mxc' | 'elevated' | 'unelevated';

/** What this computer's Windows offers to all projects; whoever probes it writes this. */
export const windowsSandbox = {
  backend: 'unelevated' as WindowsSandboxLevel,
  /** `ready`, or what keeps the level from being used. */
  status: 'unknown',
  /** The user has refused the administrator's set-up. */
  declined: false,
  error: null as string | null,
  get elevated(): boolean {
    return fullWindowsSandbox(this.backend);
  },
  set elevated(isElevated: boolean) {
    this.backend = isElevated ? 'elevated' : 'unelevated';
    this.status = isElevated ? 'ready' : 'unknown';
    this.declined = false;
    this.error = null;
  },
};

export function fullWindowsSandbox(backend: WindowsSandboxLevel): boolean {
  return backend !== 'unelevated';
}

export function normalizeWindowsSandbox(
  mode: string | boolean = windowsSandbox.backend,
): WindowsSandboxLevel {
  if (mode === 'mxc' || mode === 'unelevated') return mode;
  return mode ? 'elevated' : 'unelevated';
}

export interface WindowsSandboxChoice {
  readonly sandboxBackend?: string;
  /** How older callers name the level. */
  readonly elevated?: boolean;
}

/** The level of one run: the one that it asks for, else the one that this computer has. */
export function chooseSandboxBackend({
  sandboxBackend,
  elevated,
}: WindowsSandboxChoice): WindowsSandboxLevel {
  const isMet = elevated === true && windowsSandbox.elevated; // `mxc` is as good
  return normalizeWindowsSandbox(sandboxBackend ?? (isMet ? undefined : elevated));
}

export function resolveSandboxCapability(
  platform: NodeJS.Platform,
  mode?: string | boolean,
): SandboxCapability {
  if (platform === 'darwin') return sandboxCapabilities.seatbelt;
  if (platform !== 'win32') return sandboxCapabilities.linux;
  return sandboxCapabilities[`windows-${normalizeWindowsSandbox(mode)}`];
}

/** The readiness that Codex reports is that of the level which these select. */
export function windowsSandboxArgs(mode?: string | boolean): string[] {
  const level = normalizeWindowsSandbox(mode);
  return [
    ...codexSetting('windows.sandbox', level),
    ...codexSetting('features.prefer_mxc', level === 'mxc'),
  ];
}

/** Tells an agent on Windows how to write its commands; `cache`: the prompt goes on about it. */
export function windowsShellPrompt({ cache = false } = {}): string {
  return cache
    ? '这台机器是 Windows，命令经 PowerShell 7（pwsh）执行：环境变量写 $env:SYLVENT_CACHE，路径分隔用 \\，Python 命令是 python（虚拟环境在 Scripts\\ 下，如 .venv\\Scripts\\python.exe）。下文的 $SYLVENT_CACHE 即 $env:SYLVENT_CACHE。\n'
    : '这台机器是 Windows，命令经 PowerShell 7（pwsh）执行：环境变量写 $env:NAME，Python 命令是 python（虚拟环境在 Scripts\\ 下）。\n';
}
