import { join } from 'node:path';
import { Journal } from '#system/journal';
import type { Git } from '#yarex4/git';
import { type RecordChange, type WalkedCommit, walkCommits } from './walk-commits.ts';

export interface VersionChange extends RecordChange {
  readonly commit: WalkedCommit;
}

/**
 * What each commit changed in the records. Comparing thousands of commits takes git seconds, so the
 * log is kept beside the project and only follows the branch from where it was.
 */
export class CommitLog {
  readonly #git: Git;
  readonly #journal: Journal<WalkedCommit>;
  #commits: WalkedCommit[] = [];
  #positions = new Map<string, number>();
  /** The positions of the commits that changed a record. */
  #changes = new Map<string, number[]>();
  #merged = false;

  constructor(git: Git) {
    this.#git = git;
    this.#journal = new Journal(join(git.directory, '.sylvent/state/history.jsonl'));
  }

  /** Goes on to a commit; returns what came, and whether it had to begin anew. */
  async follow(hash: string): Promise<{ added: readonly WalkedCommit[]; anew: boolean }> {
    const opening = this.#commits.length === 0;
    if (opening) this.#take(await this.#journal.read());
    const since = this.#commits.at(-1)?.hash;
    const continues = since !== undefined && (await this.#git.ancestor(since, hash));
    const walked = await walkCommits(this.#git, {
      commit: hash,
      since: continues ? since : undefined,
    });
    if (!continues) this.#forget();
    const added = this.#take(walked);
    if (!continues) await this.#journal.replace(added);
    else if (added.length > 0) await this.#journal.append(added);
    return { added: opening ? this.#commits : added, anew: opening || !continues };
  }

  /** The commits that lead to one of them, the newest first. */
  commitsTo(hash: string): WalkedCommit[] {
    const reached = new Set([this.#positions.get(hash) ?? -1]);
    for (const position of reached) {
      for (const parent of this.#parentsOf(position)) reached.add(parent);
    }
    return this.#commits.filter((_, position) => reached.has(position)).reverse();
  }

  /** The place of a commit in the line of all; undefined where branches met, for there is no line. */
  placeOf(hash: string): number | undefined {
    return this.#merged ? undefined : this.#positions.get(hash);
  }

  /**
   * The changes that led to what a record is now, oldest first. Where branches met and the record
   * is as one of them left it, what another had made of it is no version.
   */
  versionsOf(id: string): VersionChange[] {
    const changed = this.#changes.get(id) ?? [];
    const met = changed.some((position) => this.#parentsOf(position).length > 1);
    return (met ? this.#followBack(id) : changed).map((position) => {
      const commit = this.#commits[position] as WalkedCommit;
      return { ...(commit.changes[id] as RecordChange), commit };
    });
  }

  /** Adds the commits that are not here yet. */
  #take(commits: readonly WalkedCommit[]): WalkedCommit[] {
    const added = commits.filter(({ hash }) => !this.#positions.has(hash));
    for (const commit of added) {
      const position = this.#commits.push(commit) - 1;
      this.#positions.set(commit.hash, position);
      if (commit.parents.length > 1) this.#merged = true;
      for (const id of Object.keys(commit.changes)) {
        const positions = this.#changes.get(id);
        if (positions) positions.push(position);
        else this.#changes.set(id, [position]);
      }
    }
    return added;
  }

  #forget(): void {
    this.#commits = [];
    this.#positions = new Map();
    this.#changes = new Map();
    this.#merged = false;
  }

  #parentsOf(position: number): number[] {
    const { parents = [] } = this.#commits[position] ?? {};
    return parents.flatMap((hash) => this.#positions.get(hash) ?? []);
  }

  /** Goes back from the newest commit, at each only to a parent that has the record as it is there. */
  #followBack(id: string): number[] {
    const blobs: (string | null)[] = [];
    for (const [position, { changes }] of this.#commits.entries()) {
      const change = changes[id];
      const [parent = -1] = this.#parentsOf(position);
      blobs.push(change ? change.after : (blobs[parent] ?? null));
    }
    const versions: number[] = [];
    const reached = new Set([this.#commits.length - 1]);
    for (const position of reached) {
      const parents = this.#parentsOf(position);
      const same = parents.find((parent) => blobs[parent] === blobs[position]);
      if (same !== undefined) reached.add(same);
      else if (parents.length > 0 || blobs[position]) {
        versions.push(position);
        for (const parent of parents) reached.add(parent);
      }
    }
    return versions.sort((a, b) => a - b);
  }
}
