import type { Context } from '#yarex4/types';
import type { CheckedRepository } from './checked-repository.ts';
import type { Findings } from './findings.ts';
import type { CitedHistory } from './history.ts';

/** What is the same for every record of one check. */
export interface CheckRun {
  readonly repository: CheckedRepository;
  readonly context: Context;
  readonly history: CitedHistory;
  /** The ids of the records that are being written now. */
  readonly writing: ReadonlySet<string>;
  /** What came of looking for each cited file; only a deep check looks. */
  readonly files: Map<string, Findings> | null;
}

/** What a part of the check needs: where it is, and where its findings go. */
export interface Checking {
  readonly run: CheckRun;
  readonly findings: Findings;
}
