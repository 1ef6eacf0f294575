import { resolve } from 'node:path';

/** What the commands of a turn may do. */
export interface TurnLimits {
  readonly workspace: string;
  /** Where the sandbox can hide files, a permission profile on the command line says it all. */
  readonly canDenyRead?: boolean;
  readonly reading?: boolean;
  readonly network?: boolean;
  readonly cache?: string | null;
  readonly extraDirs?: readonly string[];
}

export function sandboxMode({ canDenyRead = true, reading }: TurnLimits): string | undefined {
  if (canDenyRead) return undefined;
  return reading ? 'read-only' : 'workspace-write';
}

export function buildTurnSandboxPolicy(limits: TurnLimits): object | undefined {
  const { canDenyRead = true, reading, workspace, cache, extraDirs = [] } = limits;
  const networkAccess = Boolean(limits.network);
  if (canDenyRead) return undefined;
  if (reading) return { type: 'readOnly', networkAccess };
  const folders = [workspace, cache, ...extraDirs].flatMap((path) => (path ? resolve(path) : []));
  return {
    type: 'workspaceWrite',
    writableRoots: [...new Set(folders)],
    networkAccess,
    excludeTmpdirEnvVar: false,
    excludeSlashTmp: false,
  };
}
