import { runLimited } from '#base/run-limited';
import type { YarexHistory } from '#research/history';
import { splitHandle } from '#view/version-handle';
import type { Git } from '#yarex4/git';
import type { Revision } from '#yarex4/types';

interface Sources {
  readonly git: Git;
  readonly history: YarexHistory;
  /** What the history has found out, and whatever else was asked for. */
  readonly commitTimes: Map<Revision, string>;
}

/** When commits were made, and which came first. */
export class Revisions {
  readonly #sources: Sources;

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  /** Of a commit that is not here, the time of `head` or else now: it has to be some time. */
  async timeOf(revision: Revision, head: Revision | null): Promise<string> {
    const { commitTimes } = this.#sources;
    const time =
      commitTimes.get(revision) ??
      (await this.#readTime(revision).catch(() =>
        head && head !== revision ? this.timeOf(head, null) : new Date().toISOString(),
      ));
    commitTimes.set(revision, time);
    return time;
  }

  async #readTime(revision: Revision): Promise<string> {
    const { git } = this.#sources;
    const hash = await git.commitHash(revision);
    const seconds = await git.run(['show', '-s', '--no-show-signature', '--format=%ct', hash]);
    return new Date(Number(seconds) * 1000).toISOString();
  }

  /** Whether the commit `target` is this one or follows from it. */
  async isAtOrBefore(
    candidate: Revision | null | undefined,
    target: Revision | null | undefined,
  ): Promise<boolean> {
    if (!candidate || !target) return false;
    const { git, history } = this.#sources;
    const known = history.isAtOrBefore(candidate, target);
    if (known !== undefined) return known;
    try {
      return await git.ancestor(await git.commitHash(candidate), await git.commitHash(target));
    } catch {
      return false; // a commit that is not here came before none
    }
  }

  /** Those of these versions that the commit `target` follows from. */
  async filterVersions(handles: readonly string[], target: Revision): Promise<Set<string>> {
    const wasThere = (handle: string) => this.isAtOrBefore(splitHandle(handle).revision, target);
    const answers = await runLimited(handles, wasThere, { limit: 8 });
    return new Set(handles.filter((_, index) => answers[index]));
  }
}
