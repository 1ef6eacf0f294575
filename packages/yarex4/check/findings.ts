import { codeOf, messageOf } from '#base/failure';
import type { Dimension, FileIdentity, Issue, Revision, YarexRecord } from '#yarex4/types';

export interface Finding {
  readonly dimension: Dimension;
  /** Without one the dimension is in doubt for a reason that is reported elsewhere. */
  readonly issue?: Issue;
  /** It holds only if the same file was met before with another size. */
  readonly file?: FileIdentity;
  /** It holds only if the record now says something else than this version. */
  readonly past?: YarexRecord;
}

/**
 * What was found out about a record, or about something that several records cite, in the order
 * found. Where the other records of the context have a say, the report decides.
 */
export class Findings {
  readonly entries: (Finding | Findings)[] = [];
  /** Commits of the checked repository that must be kept. */
  readonly revisions: Revision[] = [];
  references = 0;
  /** Whether a later check would find the same again. */
  lasting = true;
  /** Every issue names it. */
  readonly place: Partial<Issue>;

  constructor(place: Partial<Issue> = {}) {
    this.place = place;
  }

  add(
    dimension: Dimension,
    issue: Omit<Issue, 'severity'>,
    condition?: Pick<Finding, 'file' | 'past'>,
  ): void {
    const severity = severityOf(issue.code);
    this.entries.push({ dimension, issue: { ...issue, severity, ...this.place }, ...condition });
  }

  doubt(dimension: Dimension): void {
    this.entries.push({ dimension });
  }

  /** What several records share is reported with the first of them. */
  include(shared: Findings): void {
    this.entries.push(shared);
    this.lasting &&= shared.lasting;
  }
}

/** What an issue says of anything thrown; `code` is for what has none. */
export function describe(error: unknown, { code }: { code: string }) {
  return { code: codeOf(error) ?? code, message: messageOf(error) };
}

function severityOf(code: string): Issue['severity'] {
  if (code.startsWith('E_')) return 'error';
  return /^[UL]_/.test(code) ? 'info' : 'warning';
}
