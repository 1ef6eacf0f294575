import type { Git } from '#yarex4/git';
import { hashOf } from '#yarex4/revision-hash';
import type { Revision } from '#yarex4/types';

/** The ids of all records that any commit ever held, for none of them may be given again. */
export class HistoricalIds {
  readonly #git: Git;
  readonly #ids = new Set<string>();
  /** A commit all of whose past is known. */
  #known: Revision | null | undefined;
  /** The commit for which the other branches were looked at, too. */
  #revision: Revision | null | undefined;

  constructor(git: Git) {
    this.#git = git;
  }

  /** Reads only the commits that came since the last call. */
  async at(revision: Revision | null): Promise<ReadonlySet<string>> {
    if (revision === this.#revision) return this.#ids;
    const known = this.#known ? [`^${hashOf(this.#known)}`] : [];
    const commits = this.#git.lines(['rev-list', '--ignore-missing', '--all', ...known]);
    const folders = [...known, ...(await Array.fromAsync(commits))].map(
      (commit) => `${commit}:yarex/records\n`,
    );
    // Lists every file once. The log would compare each commit with the one before, which takes
    // several times as long: a grown research has thousands of commits with thousands of records.
    const files = this.#git.lines(['rev-list', '--objects', '--ignore-missing', '--stdin'], {
      input: folders.join(''),
    });
    for await (const file of files) {
      const id = recordFile.exec(file)?.[1];
      if (id) this.#ids.add(id);
    }
    this.#known = this.#revision = revision;
    return this.#ids;
  }

  /** Takes over what somebody else found who has read the whole past of a commit. */
  learn({ revision, ids }: { revision: Revision; ids: Iterable<string> }): void {
    if (this.#known) return;
    for (const id of ids) this.#ids.add(id);
    this.#known = revision;
  }

  /** Follows a commit that was just made, without asking git. */
  follow(
    before: Revision | null,
    { revision, ids }: { revision: Revision; ids: readonly string[] },
  ): void {
    if (before !== this.#revision) return;
    for (const id of ids) this.#ids.add(id);
    this.#known = this.#revision = revision;
  }
}

const recordFile = /\/([0-9a-f-]{36})\.json$/;
