import type { Git } from '#yarex4/git';

/** A commit and what it changed in the records, compared with each of its parents. */
export interface WalkedCommit {
  readonly hash: string;
  readonly parents: readonly string[];
  /** When it was committed, in UTC: times are compared as texts. */
  readonly time: string;
  /** Whom git names. */
  readonly author: string;
  /** Whom the commit message names, as `activityMessage` writes it. */
  readonly activity: string;
  readonly subject: string;
  /** By record id. */
  readonly changes: Readonly<Record<string, RecordChange>>;
}

/** The blobs that held a record before and after; null where it had no file. */
export interface RecordChange {
  readonly before: string | null;
  readonly after: string | null;
  /** Of the file, as git writes it. */
  readonly mode: string;
}

/** The commits that lead to `commit`, parents first; only those that do not lead to `since`. */
export async function walkCommits(
  git: Git,
  { commit, since }: { commit: string; since?: string },
): Promise<WalkedCommit[]> {
  const commits: (WalkedCommit & { changes: Record<string, RecordChange> })[] = [];
  const range = since ? [`^${since}`, commit] : [commit];
  const pieces = git.lines([...log, ...range, '--', 'yarex/records'], { separator: '\0' });
  const next = async (): Promise<string> => (await pieces.next()).value ?? '';
  for await (const piece of pieces) {
    const [start = '', ...fields] = piece.trim().split(' ');
    const last = commits.at(-1);
    if (start === 'commit') {
      const [hash = '', seconds, ...parents] = fields;
      const [author, activity, subject] = [await next(), await next(), await next()];
      if (last?.hash === hash) continue; // a merge comes once for each parent from which it differs
      const time = new Date(Number(seconds) * 1000).toISOString();
      commits.push({ hash, parents, time, author, activity, subject, changes: {} });
    } else if (start.startsWith(':')) {
      const [mode = '', before = '', after = ''] = fields;
      const id = recordFile.exec(await next())?.[1];
      if (id && last) last.changes[id] = { before: blobOf(before), after: blobOf(after), mode };
    }
  }
  return commits.reverse();
}

const log = [
  'log',
  '--date-order',
  '--full-history',
  '--sparse', // also what changed no record: each commit is to follow its parents
  '--diff-merges=separate',
  '--raw',
  '--no-abbrev',
  '--no-renames',
  '--no-show-signature',
  '--root', // unlike some users' settings, which leave out what the first commit brought
  '--encoding=UTF-8',
  '-z',
  '--format=commit %H %ct %P%x00%an%x00%(trailers:key=Sylvent-Activity,valueonly,separator=%x20)%x00%s%x00',
];

const recordFile = /^yarex\/records\/([0-9a-f-]{36})\.json$/;

function blobOf(oid: string): string | null {
  return /^0+$/.test(oid) ? null : oid;
}
