import { type ArchivedFile, type ArchiveOptions, archive } from './content/archive.ts';
import { cacheContent, seedLfsIfConfigured } from './content/cache.ts';
import type { ContentContext, FileCopy } from './content/context.ts';
import { archiveLegacyAsset, isLegacyRepository } from './content/legacy-asset.ts';
import { LfsStore } from './content/lfs-store.ts';
import { type Located, type LocateOptions, locate } from './content/locate.ts';
import { createWorkspaceScan } from './content/workspace-scan.ts';
import { resolveExistingWorkspaceSource } from './content/workspace-source.ts';
import type { Git } from './git.ts';
import type { FileIdentity, FileTarget } from './types.ts';

export type { ArchivedFile, ArchiveOptions, FileCopy, Located, LocateOptions };

/** The files that records cite: takes them into the workspace and finds them again by content. */
export class Content {
  readonly #context: ContentContext;

  constructor({ directory, git }: { readonly directory: string; readonly git: Git }) {
    const lfs = new LfsStore(git);
    this.#context = {
      directory,
      git,
      lfs,
      scanWorkspaceByIdentity: createWorkspaceScan(directory),
    };
  }

  archive(source: string | Uint8Array, options?: ArchiveOptions): Promise<ArchivedFile> {
    return archive(this.#context, source, options);
  }

  locate(target: FileTarget, options?: LocateOptions): Promise<Located> {
    return locate(this.#context, target, options);
  }

  /** `source` holds what `identity` says; returns the path of the kept copy. */
  cacheContent(source: string, identity: FileIdentity): Promise<string> {
    return cacheContent(this.#context.directory, { file: source, identity });
  }

  seedLfsIfConfigured(path: string, copy: FileCopy): Promise<void> {
    return seedLfsIfConfigured(this.#context, path, copy);
  }

  archiveLegacyAsset(staged: string, identity: FileIdentity): Promise<FileIdentity> {
    return archiveLegacyAsset(this.#context, { file: staged, identity });
  }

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
