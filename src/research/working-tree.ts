import { join } from 'node:path';
import type { Board } from '#view/board';
import { json } from '#yarex4/format';
import type { ResearchRoom } from './research-room.ts';
import { checkOutFiles, type ExperimentSource } from './working-tree/check-out.ts';
import { ledgerPath, readLedger, writeLedger } from './working-tree/ledger.ts';
import { removeOldCopies } from './working-tree/old-copies.ts';
import { writeReadme } from './working-tree/readme.ts';

export { formatReadableSummaryMarkdown } from './working-tree/readme.ts';

interface UpkeepOptions {
  readonly research: Pick<ResearchRoom, 'core' | 'context' | 'objects'> & {
    board(): Promise<
      Pick<Board, 'project' | 'nodes' | 'supportingMaterials' | 'summary' | 'summaryMeta'>
    >;
  };
  /** Only a repository of format 4 asks for them. */
  readonly executions?: ExperimentSource;
  readonly maxFileBytes?: number;
}

/**
 * Keeps what people find in the project folder in step with its research, and touches nothing that
 * they made or changed. One at a time for each project.
 */
export async function syncProjectWorkingTree({
  research,
  executions,
  maxFileBytes = 50 * 1024 * 1024,
}: UpkeepOptions): Promise<{ wroteFiles: number; cleanedFiles: number }> {
  const { directory, content, git } = research.core;
  const board = await research.board();
  const ledger = await readLedger(join(directory, ledgerPath));
  const before = json(ledger);
  const isLegacy = await content.isLegacyRepository();
  const cleanedFiles = isLegacy ? 0 : await removeOldCopies(research, ledger);
  let wroteFiles = isLegacy
    ? await checkOutFiles({ research, board, executions, ledger, maxFileBytes })
    : 0;
  if (await writeReadme(git, { board, ledger })) wroteFiles++;
  if (json(ledger) !== before) await writeLedger(directory, ledger);
  return { wroteFiles, cleanedFiles };
}
