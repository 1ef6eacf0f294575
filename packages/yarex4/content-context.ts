import type { Git } from './git.ts';
import type { LfsStore } from './lfs-store.ts';
import type { FileIdentity } from './types.ts';
import type { ScanWorkspace } from './workspace-scan.ts';

/** The repository whose files are archived and found again. */
export interface ContentContext {
  readonly directory: string;
  readonly git: Git;
  readonly lfs: LfsStore;
  readonly scanWorkspaceByIdentity: ScanWorkspace;
}

/** A file on this machine and what it was found to hold. */
export interface FileCopy {
  readonly file: string;
  readonly identity: FileIdentity;
}
