import { join } from 'node:path';
import { Journal } from '#system/journal';
import type { Git } from '#yarex4/git';
import { type RecordChange, type WalkedCommit, walkCommits } from './walk-commits.ts';

export interface VersionChange extends RecordChange {
  readonly commit: WalkedCommit;
}

/** Commits in a row, each the first parent of the next. */
interface Line {
  /** The position of the commit that it branched off from; -1 for a line that begins the history. */
  readonly parent: number;
  last: number;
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
  /** By position. */
  #lines: Line[] = [];
  /** The positions of the commits that changed a record. */
  #changes = new Map<string, number[]>();
  #merged = false;
  /** How many of the commits the journal has. */
  #journaled = 0;

  constructor(git: Git) {
    this.#git = git;
    this.#journal = new Journal(join(git.directory, '.sylvent/state/history.jsonl'));
  }

  /** Goes on to a commit; returns what came, and whether it had to begin anew. */
  async follow(hash: string): Promise<{ added: readonly WalkedCommit[]; anew: boolean }> {
    const opening = this.#commits.length === 0;
    if (opening) this.#journaled = this.#take(await this.#journal.read().catch(() => [])).length;
    const since = this.#commits.at(-1)?.hash;
    const isThere = since === hash;
    const continues = isThere || (since && (await this.#git.ancestor(since, hash)));
    const range = { commit: hash, since: continues ? since : undefined };
    const walked = isThere ? [] : await walkCommits(this.#git, range);
    if (!continues) this.#forget();
    const added = this.#take(walked);
    await this.#keep().catch(() => {}); // on a disk that cannot be written, opening takes longer
    return { added: opening ? this.#commits : added, anew: opening || !continues };
  }

  /** Writes what the journal lacks, also what it could not take before. */
  async #keep(): Promise<void> {
    const added = this.#commits.slice(this.#journaled);
    if (this.#journaled === 0) {
      // Of a shallow clone the rest may be fetched, and the journal never looks further back.
      const shallow = await this.#git.run(['rev-parse', '--is-shallow-repository']);
      if (shallow.trim() === 'true') return;
      await this.#journal.replace(added);
    } else if (added.length > 0) await this.#journal.append(added);
    this.#journaled += added.length;
  }

  has(hash: string): boolean {
    return this.#positions.has(hash);
  }

  /** The commits that lead to one of them, the newest first. */
  commitsTo(hash: string): WalkedCommit[] {
    const reached = new Set([this.#positions.get(hash) ?? -1]);
    for (const position of reached) {
      for (const parent of this.#parentsOf(position)) reached.add(parent);
    }
    // Where a clock was wrong, a commit still comes before those that it follows.
    const times: number[] = [];
    for (const [position, { time }] of this.#commits.entries()) {
      const earlier = this.#parentsOf(position).map((parent) => times[parent] ?? 0);
      times.push(Math.max(Date.parse(time), ...earlier));
    }
    return [...reached]
      .sort((a, b) => (times[b] ?? 0) - (times[a] ?? 0) || b - a)
      .flatMap((position) => this.#commits[position] ?? []);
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
    const kept = this.#merged ? this.#followBack(id, changed) : changed;
    // What came and went on another branch can still be restored.
    return (kept.length > 0 ? kept : changed).map((position) => {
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
      this.#lines.push(this.#findLine(position));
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
    this.#lines = [];
    this.#changes = new Map();
    this.#merged = false;
    this.#journaled = 0;
  }

  #parentsOf(position: number): number[] {
    const { parents = [] } = this.#commits[position] ?? {};
    return parents.flatMap((hash) => this.#positions.get(hash) ?? []);
  }

  /** The line that a new commit goes on with, or its own. */
  #findLine(position: number): Line {
    const [parent = -1] = this.#parentsOf(position);
    const line = this.#lines[parent];
    if (line?.last !== parent) return { parent, last: position };
    line.last = position;
    return line;
  }

  /** Goes back from the newest change, at each only to a parent that has the record as it is there. */
  #followBack(id: string, changed: readonly number[]): number[] {
    const blobAt = (position: number) => this.#commits[position]?.changes[id]?.after ?? null;
    const versions: number[] = [];
    const reached = new Set([this.#findChange(changed, this.#commits.length - 1)]);
    for (const position of reached) {
      if (position < 0) continue;
      const earlier = this.#parentsOf(position).map((parent) => this.#findChange(changed, parent));
      const same = earlier.find((other) => blobAt(other) === blobAt(position));
      if (same === undefined) versions.push(position);
      for (const other of same === undefined ? earlier : [same]) reached.add(other);
    }
    return versions.sort((a, b) => a - b);
  }

  /** The change that gave a record what it is at a commit; -1 where it has never been. */
  #findChange(changed: readonly number[], commit: number): number {
    for (let at = commit; at >= 0; ) {
      const line = this.#lines[at] as Line;
      const found = changed.findLast((other) => other <= at && this.#lines[other] === line);
      if (found !== undefined) return found;
      at = line.parent;
    }
    return -1;
  }
}
