import type { Git } from '#yarex4/git';
import type { FileIdentity } from '#yarex4/types';
import type { KnownFiles } from './known-files.ts';
import type { LfsStore } from './lfs-store.ts';
import type { FindBySize } from './size-index.ts';

/** The repository whose files are archived and found again. */
export interface ContentContext {
  readonly directory: string;
  readonly git: Git;
  readonly lfs: LfsStore;
  readonly files: KnownFiles;
  /** The workspace paths of files. */
  readonly findPaths: FindBySize;
  /** The ids of file versions in git. */
  readonly findBlobs: FindBySize;
}

/** A file on this machine and what it was found to hold. */
export interface FileCopy {
  readonly file: string;
  readonly identity: FileIdentity;
}
