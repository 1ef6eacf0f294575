import { failure } from '#base/failure';
import { LruMap } from '#base/lru-map';
import { shareRunning } from '#base/share-running';
import { relativePath, revisionPattern } from './format.ts';
import { findChanges } from './git/changes.ts';
import { commitNames } from './git/commit.ts';
import { readHead } from './git/head.ts';
import {
  eachBlob,
  listTree,
  type ObjectSize,
  readBlobs,
  readSizes,
  type TreeEntry,
} from './git/objects.ts';
import { createPin, isPinned, readPins } from './git/pins.ts';
import { GitProgram } from './git/program.ts';
import { UserIndex } from './git/user-index.ts';
import type { Revision } from './types.ts';

export type { TreeEntry } from './git/objects.ts';

type ObjectFormat = 'sha1' | 'sha256';

/** The repository of one working tree. It remembers only what can never change. */
export class Git extends GitProgram {
  /** Who commits are by; without one they are by the program itself. */
  identity: { name: string; email: string } | null = null;
  #format: ObjectFormat | undefined;
  readonly #commits = new Set<string>();
  readonly #trees = new LruMap<string, string>(32);
  readonly #listings = new LruMap<string, readonly TreeEntry[]>(32);
  readonly #ancestors = new LruMap<string, boolean>(256);
  #lineage: { tip: string; known: Set<string> } | undefined;
  readonly #pinning = new Map<string, Promise<string>>();
  readonly #userIndex = new UserIndex(this);

  async objectFormat(): Promise<ObjectFormat> {
    this.#format ??= (await this.run(['rev-parse', '--show-object-format'])).trim() as ObjectFormat;
    return this.#format;
  }

  authorEnv(): NodeJS.ProcessEnv {
    const { identity } = this;
    return identity ? { GIT_AUTHOR_NAME: identity.name, GIT_AUTHOR_EMAIL: identity.email } : {};
  }

  /** The commit of HEAD, or null when the branch has none. */
  async tip(): Promise<string | null> {
    const head = await this.readHead().catch(() => undefined); // git knows more layouts
    if (head !== undefined) return head;
    return (await this.find(['rev-parse', '--verify', '--quiet', 'HEAD'])) || null;
  }

  readHead(): Promise<string | null | undefined> {
    return readHead(this.directory);
  }

  async revision(): Promise<Revision | null> {
    const tip = await this.tip();
    return tip && `git:${await this.objectFormat()}:${tip}`;
  }

  /** How many commits only `local` has, and how many only `remote`. */
  async divergence(local: string, remote: string): Promise<[number, number]> {
    const range = `${local}...${remote}`;
    const counts = await this.run(['rev-list', '--left-right', '--count', range]);
    return counts.trim().split(/\s+/).map(Number) as [number, number];
  }

  /** The hash of a revision, once it is certain that this repository has that commit. */
  async commitHash(revision: Revision): Promise<string> {
    if (!revisionPattern.test(revision)) {
      throw failure('E_GIT_TARGET', '固定引用需要完整 Git 提交号，不能使用 HEAD、分支或短号。');
    }
    const [, format, hash] = revision.split(':') as [string, string, string];
    if (format !== (await this.objectFormat())) {
      throw failure('U_HISTORY', '目标使用另一种 Git 对象格式，需独立仓库解析。');
    }
    if (this.#commits.has(hash)) return hash;
    const type = await this.find(['cat-file', '-t', hash]);
    if (type === null) throw failure('U_HISTORY', `尚未取得提交：${revision}`);
    if (type !== 'commit') throw failure('E_GIT_TARGET', `目标不是 commit：${revision}`);
    this.#commits.add(hash);
    return hash;
  }

  /** Whether `a` is an ancestor of `b`, or `b` itself. */
  async ancestor(a: string, b: string): Promise<boolean> {
    const key = `${a}\0${b}`;
    const known = this.#ancestors.get(key);
    if (known !== undefined) return known;
    try {
      await this.run(['merge-base', '--is-ancestor', a, b]);
      this.#ancestors.set(key, true);
      return true;
    } catch (error) {
      // Any other exit code means that a commit is not here yet, which may change.
      if ((error as { exitCode?: number }).exitCode === 1) this.#ancestors.set(key, false);
      return false;
    }
  }

  /** Whether the commit lies on the branch that ends in `tip`. */
  async onBranch(hash: string, tip: string): Promise<boolean> {
    let lineage = this.#lineage;
    if (lineage?.tip !== tip) {
      const grown = lineage && (await this.ancestor(lineage.tip, tip));
      lineage = { tip, known: new Set(grown ? lineage?.known : []) };
      this.#lineage = lineage;
    }
    if (lineage.known.has(hash)) return true;
    const found = await this.ancestor(hash, tip);
    if (found) lineage.known.add(hash);
    return found;
  }

  async entries(revision: Revision, prefix = 'yarex'): Promise<TreeEntry[]> {
    const commit = await this.commitHash(revision);
    const key = `${commit}\0${relativePath(prefix)}`;
    const listing = this.#listings.get(key) ?? (await listTree(this, commit, prefix));
    this.#listings.set(key, listing);
    return [...listing];
  }

  async blob(
    revision: Revision,
    path: string,
    { maxBuffer }: { maxBuffer?: number } = {},
  ): Promise<Buffer> {
    const entry = (await this.entries(revision, path)).find((found) => found.path === path);
    if (!entry) throw failure('U_HISTORY', `该提交没有文件：${path}`);
    if (entry.type !== 'blob' || !['100644', '100755'].includes(entry.mode)) {
      throw failure('E_PATH', `目标不是普通文件：${path}`);
    }
    return this.run(['cat-file', 'blob', entry.oid], { encoding: 'buffer', maxBuffer });
  }

  sizes(oids: Iterable<string>): Promise<Map<string, ObjectSize>> {
    return readSizes(this, oids);
  }

  async blobs(
    oids: Iterable<string>,
    sizes?: ReadonlyMap<string, ObjectSize>,
  ): Promise<Map<string, Buffer>> {
    const wanted = new Set(oids);
    return readBlobs(this, wanted, sizes ?? (await this.sizes(wanted)));
  }

  eachBlob(sizes: ReadonlyMap<string, ObjectSize>): AsyncGenerator<readonly [string, Buffer]> {
    return eachBlob(this, sizes);
  }

  /** Keeps a cited commit, whatever becomes of its branch; returns the name of the pin. */
  pin(revision: Revision, present?: ReadonlyMap<string, string>): Promise<string> {
    return shareRunning(this.#pinning, revision, async () =>
      createPin(this, revision, { commit: await this.commitHash(revision), present }),
    );
  }

  pins(): Promise<Map<string, string>> {
    return readPins(this);
  }

  pinPresent(revision: Revision): Promise<boolean> {
    return isPinned(this, revision);
  }

  /**
   * The files below `names` that differ from HEAD. Git notes in the user's index what it looked at,
   * and locks it for that; a look `inPassing` leaves it to the user's own commands.
   */
  changes(
    names: readonly string[] = ['yarex'],
    { inPassing = false }: { inPassing?: boolean } = {},
  ): Promise<string[]> {
    const userIndex = this.#userIndex;
    return findChanges(this, names, { readTip: () => this.tip(), userIndex, inPassing });
  }

  /** Asserts that none of the files below `names` differs from HEAD, as far as they count. */
  async clean(
    names?: readonly string[],
    { counts = () => true }: { counts?: (name: string) => boolean } = {},
  ): Promise<void> {
    const changed = (await this.changes(names)).filter(counts);
    if (changed.length === 0) return;
    const more = changed.length > 3 ? ` 等 ${changed.length} 个文件` : '';
    const shown = changed.slice(0, 3).join('、') + more;
    throw failure(
      'W_DIRTY_WORKTREE',
      `研究路径有尚未提交的外部改动（${shown}），未覆盖或自动提交它们。`,
    );
  }

  /** Commits these paths as they lie in the working tree, and nothing else. */
  async commit(
    names: readonly string[],
    { message, expectedHead: parent }: { message: string; expectedHead: string | null },
  ): Promise<Revision> {
    const format = await this.objectFormat();
    if ((await this.tip()) !== parent) throw moved();
    const options = { message, parent, userIndex: this.#userIndex };
    const made = await commitNames(this, names, options).catch(async (cause) => {
      throw (await this.tip()) === parent ? cause : moved(cause);
    });
    if (made && parent) this.#ancestors.set(`${parent}\0${made}`, true);
    return `git:${format}:${made ?? parent}`;
  }

  /** Makes a commit that no branch names yet. */
  async commitTree(
    tree: string,
    { parents, message }: { parents: readonly string[]; message: string },
  ): Promise<string> {
    const args = ['commit-tree', tree, ...parents.flatMap((hash) => ['-p', hash]), '-m', message];
    const commit = (await this.run(args, { env: { ...ownName, ...this.authorEnv() } })).trim();
    this.#commits.add(commit);
    this.#trees.set(commit, tree);
    return commit;
  }

  async treeOf(commit: string): Promise<string> {
    const known = this.#trees.get(commit);
    const tree = known ?? (await this.run(['rev-parse', `${commit}^{tree}`])).trim();
    this.#trees.set(commit, tree);
    return tree;
  }
}

function moved(cause?: unknown) {
  const message = 'Git 版本已变化，本次文件保留为未提交状态，请重新检查。';
  return failure('E_CONCURRENT', message, { cause });
}

/** As variables, for those that the user has set would win over `user.name`. */
const ownName = {
  GIT_AUTHOR_NAME: 'Sylvent',
  GIT_AUTHOR_EMAIL: 'sylvent@users.invalid',
  GIT_COMMITTER_NAME: 'Sylvent',
  GIT_COMMITTER_EMAIL: 'sylvent@users.invalid',
};
