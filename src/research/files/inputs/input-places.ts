import { join, relative, sep } from 'node:path';
import { type ByteIdentity, exists, writeAtomic } from '#core/files';
import { ensureProvided } from '#core/workfiles/provide';
import type { ResearchRoom } from '#research/research-room';
import { safePath } from '#yarex4/safe-path';

export interface Workplace {
  /** The folder in which an agent or a run works. */
  readonly workspace: string;
  /** Takes the copies when that is the project folder itself. */
  readonly stagingDir?: string | null;
}

export interface InputFile extends ByteIdentity {
  /** Where the user keeps it in the project folder. */
  readonly ownPath?: string;
}

/** Where a workspace has its inputs; every path that is answered is relative to it. */
export class InputPlaces {
  readonly #objects: ResearchRoom['objects'];
  readonly #workspace: string;
  readonly #isProject: boolean;
  readonly #copies: string;

  constructor(
    { core, objects }: Pick<ResearchRoom, 'core' | 'objects'>,
    { workspace, stagingDir }: Workplace,
  ) {
    this.#objects = objects;
    this.#workspace = workspace;
    this.#isProject = relative(core.directory, workspace) === '';
    this.#copies = (this.#isProject && stagingDir) || workspace;
  }

  async provide(file: InputFile, path: string): Promise<string> {
    return (await this.findOwn(file)) ?? this.copy(file, path);
  }

  /** The user's own file, which an agent in the project folder works with. */
  async findOwn({ ownPath }: InputFile): Promise<string | null> {
    if (!this.#isProject || !ownPath) return null;
    return (await exists(join(this.#workspace, ownPath))) ? ownPath : null;
  }

  async copy({ sha256, byteSize }: InputFile, path: string): Promise<string> {
    await ensureProvided(this.#objects, sha256, { folder: this.#copies, path, byteSize });
    return this.pathOf(path);
  }

  /** A text to be read only; when it is there already, it stays as it is. */
  async write(text: string, path: string): Promise<string> {
    const file = await safePath(this.#copies, path, { parents: true });
    if (!(await exists(file))) await writeAtomic(file, text, 0o400);
    return this.pathOf(path);
  }

  /** Copies do not always lie in the workspace itself. */
  pathOf(copy: string): string {
    return relative(this.#workspace, join(this.#copies, copy)).split(sep).join('/');
  }
}
