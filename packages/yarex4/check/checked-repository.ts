import type { Content } from '#yarex4/content';
import type { Git } from '#yarex4/git';
import type { FixedRecord, FixedRecordTarget, Revision, YarexRecord } from '#yarex4/types';
import type { Findings } from './findings.ts';

/** What the check asks of a repository. */
export interface CheckedRepository {
  readonly directory: string;
  readonly git: Pick<Git, 'pins' | 'commitHash'>;
  readonly content: Pick<Content, 'locate'>;
  /** The repository that holds the history of a fixed target. */
  forTarget(target: FixedRecordTarget): Promise<CheckedRepository>;
  fixedRecord(revision: Revision, id: string): Promise<FixedRecord>;
}

/** A record as it is now or as a commit holds it, and the repository to ask for what it cites. */
export interface Version<Record = YarexRecord> {
  readonly record: Record;
  readonly repository: CheckedRepository;
}

/** What came of a fixed target: its version, or the reason why there is none. */
export interface Citation {
  readonly findings: Findings;
  readonly version?: Version;
  readonly error?: unknown;
}
