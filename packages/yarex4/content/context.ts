import type { Git } from '#yarex4/git';
import type { FileIdentity } from '#yarex4/types';
import type { LfsStore } from './lfs-store.ts';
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
