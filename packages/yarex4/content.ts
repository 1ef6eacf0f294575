/*
 * Gives the rest of the program one object for archiving cited files and finding them again. The
 * constructor builds a single context from a directory and its Git access, and the methods hand
 * that context, or just the part needed, to functions under `content/`. Known files and both
 * indexes are therefore shared by all calls on one instance.
 */
import { type ArchivedFile, type ArchiveOptions, archive } from './content/archive.ts';
import { cacheContent, seedLfsIfConfigured } from './content/cache.ts';
import type { ContentContext, FileCopy } from './content/context.ts';
import { visitBlobs } from './content/git-blobs.ts';
import { KnownFiles } from './content/known-files.ts';
import { archiveLegacyAsset, isLegacyRepository } from './content/legacy-asset.ts';
import { LfsStore } from './content/lfs-store.ts';
import { type Located, type LocateOptions, locate } from './content/locate.ts';
import { createSizeIndex } from './content/size-index.ts';
import { visitFiles } from './content/workspace-scan.ts';
import { resolveExistingWorkspaceSource } from './content/workspace-source.ts';
import type { Git } from './git.ts';
import type { FileIdentity, FileTarget } from './types.ts';

export { numberedWorkspacePath } from './content/workspace-paths.ts';
export type { ArchivedFile, ArchiveOptions, FileCopy, Located, LocateOptions };

/** The files that records cite: takes them into the workspace and finds them again by content. */
export class Content {
  readonly #context: ContentContext;

  constructor({ directory, git }: { readonly directory: string; readonly git: Git }) {
    this.#context = {
      directory,
      git,
      lfs: new LfsStore(git),
      files: new KnownFiles(directory),
      findPaths: createSizeIndex((visit) => visitFiles(directory, visit)),
      findBlobs: createSizeIndex((visit) => visitBlobs(git, visit)),
    };
  }

  /**
   * A string is a path, a `Uint8Array` is the content itself. Archiving `one`, `two` and `six` as
   * `a.txt` yields `a.txt`, `a-2.txt` and `a-3.txt` under `materials`; archiving `two` again
   * returns `a-2.txt`.
   */
  archive(source: string | Uint8Array, options?: ArchiveOptions): Promise<ArchivedFile> {
    return archive(this.#context, source, options);
  }

  locate(target: FileTarget, options?: LocateOptions): Promise<Located> {
    return locate(this.#context, target, options);
  }

  /** What a regular file holds; it is read only when that is not known yet. */
  identify(file: string): Promise<FileIdentity> {
    return this.#context.files.identity(file);
  }

  /** `source` holds what `identity` says; returns the path of the kept copy. */
  cacheContent(source: string, identity: FileIdentity): Promise<string> {
    return cacheContent(this.#context.directory, { file: source, identity });
  }

  seedLfsIfConfigured(path: string, copy: FileCopy): Promise<void> {
    return seedLfsIfConfigured(this.#context, path, copy);
  }

  /**
   * Returns an identity without a path, since a repository of format 4 keeps files by digest and
   * not under a workspace name.
   */
  archiveLegacyAsset(staged: string, identity: FileIdentity): Promise<FileIdentity> {
    return archiveLegacyAsset(this.#context, { file: staged, identity });
  }

  /**
   * Resolves to null when the LFS store does not hold the digest.
   */
  lfsFile(digest: string): Promise<string | null> {
    return this.#context.lfs.find(digest);
  }

  isLegacyRepository(): Promise<boolean> {
    return isLegacyRepository(this.#context.directory);
  }

  resolveExistingWorkspaceSource(source: string): Promise<string | null> {
    return resolveExistingWorkspaceSource(this.#context.directory, source);
  }
}
