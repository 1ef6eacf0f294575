import { codeOf, failure } from '#base/failure';
import type { CheckedRepository } from '#yarex4/check/checked-repository';
import type { Content } from '#yarex4/content';
import { json } from '#yarex4/format';
import type { Git } from '#yarex4/git';
import { hashOf } from '#yarex4/revision-hash';
import type { Revision } from '#yarex4/types';
import { assertReadable } from './context-builder.ts';
import type { Contexts } from './contexts.ts';
import { blobId } from './document-cache.ts';
import { changeFiles } from './file-changes.ts';
import type { HistoricalIds } from './historical-ids.ts';
import type { ResearchDraft } from './research-draft.ts';

/** What a change to the research works with. */
export interface ResearchRoom {
  readonly repository: CheckedRepository & { readonly git: Git; readonly content: Content };
  readonly contexts: Contexts;
  readonly historicalIds: HistoricalIds;
}

export interface CommitPlan {
  readonly draft: ResearchDraft;
  /** Files of the working tree to commit as they are. */
  readonly files: readonly string[];
  readonly removePaths: readonly string[];
  readonly before: Revision | null;
  readonly message: string;
}

/** Writes the files of a draft and commits them; a failure leaves everything as it was. */
export async function commitDraft(
  { repository: { git }, contexts, historicalIds }: ResearchRoom,
  { draft, files, removePaths, before, message }: CommitPlan,
): Promise<Revision> {
  const removed = [...draft.removed, ...removePaths];
  const revision = await changeFiles(git.directory, async (changes) => {
    const format = await git.objectFormat();
    await changes.write(
      draft.documents.entries().map(([name, document]) => {
        const bytes = Buffer.from(json(document));
        assertReadable(name, bytes.length);
        // A turn has its transcript here, which readers do not expect.
        if (!('request' in document)) contexts.documents.keep(blobId(bytes, format), document);
        return [name, bytes];
      }),
    );
    await changes.remove(removed);
    const names = [...draft.documents.keys(), ...removed, ...files];
    return commit(git, names, { message, before });
  });
  historicalIds.follow(before, { revision, ids: draft.recordIds });
  const { context } = draft;
  if (removePaths.length === 0 && context.issues.length === 0) contexts.keep(revision, context);
  return revision;
}

async function commit(
  git: Git,
  names: readonly string[],
  { message, before }: { message: string; before: Revision | null },
): Promise<Revision> {
  const expectedHead = before && hashOf(before);
  try {
    return await git.commit(names, { message, expectedHead });
  } catch (error) {
    // Git would say that the files stay uncommitted, but they are put back.
    if (codeOf(error) !== 'E_CONCURRENT') throw error;
    throw researchMoved(error);
  }
}

export function researchMoved(cause?: unknown) {
  return failure('E_CONCURRENT', '研究版本已变化，请重新读取后修改。', { cause });
}
