import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { digestFile, sha256 } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import type { Board } from '#view/board';
import type { Git } from '#yarex4/git';
import { excludeFromGit } from './git-exclude.ts';
import type { Ledger } from './ledger.ts';

export type SummarizedBoard = Pick<Board, 'project' | 'summary' | 'summaryMeta'>;

/** Keeps the summary readable at the root of the project, for as long as the file is ours. */
export async function writeReadme(
  git: Git,
  { board, ledger }: { board: SummarizedBoard; ledger: Ledger },
): Promise<boolean> {
  const text = formatReadableSummaryMarkdown({ ...board, projectTitle: board.project });
  if (text === null) return false;
  const hash = sha256(text);
  const summaryRecord = board.summaryMeta?.record ?? hash;
  const file = join(git.directory, 'README.md');
  const present = await lstat(file).catch(nothingIfMissing);
  const written = ledger.readme;
  if (present) {
    if (!written || !present.isFile()) return false;
    if ((await digestFile(file)).sha256 !== written.sha256) return false;
  } else if (written?.summaryRecord === summaryRecord) {
    return false; // whoever deleted it does not want it back before there is something new to read
  }
  ledger.readme = { sha256: hash, summaryRecord };
  if (present && written?.sha256 === hash) return false;
  await excludeFromGit(git, ['/README.md']);
  await writeAtomic(file, text);
  return true;
}

/** Null when there is no summary to read. */
export function formatReadableSummaryMarkdown({
  projectTitle,
  summary,
  summaryMeta,
}: Pick<Board, 'summary' | 'summaryMeta'> & { projectTitle?: string }): string | null {
  if (!summary?.trim()) return null;
  const title = summaryMeta?.title?.trim() || projectTitle || '研究概述';
  const subtitle = summaryMeta?.subtitle?.trim();
  // Links into the research lead nowhere outside the workbench.
  const body = summary.trim().replace(recordLink, '**$1**');
  return `${[`# ${title}`, ...(subtitle ? [`> ${subtitle}`] : []), body].join('\n\n')}\n`;
}

/** The label of a link may hold brackets, as many titles do. */
const recordLink = /!?\[((?:[^[\]]|\[[^[\]]*\])*)\]\((?:qel|yarex):[^()]*\)/g;
