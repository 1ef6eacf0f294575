/*
 * Turns a set of conversation changes into one commit. The changes are laid over the context of
 * the current revision as a draft; then the conversations folder and the git attributes of the
 * draft's paths are checked, and only after that does `commitDraft` get the draft together with
 * the paths to remove. With nothing to write or remove, no commit is made.
 */
import { dirname } from 'node:path/posix';
import { settleAll } from '#base/settle-all';
import { conversationPath, turnPath } from '#yarex4/format';
import type { ConversationMeta, Revision, Turn } from '#yarex4/types';
import { commitDraft, type ResearchRoom } from './commit.ts';
import { findCommittableFiles } from './committable-files.ts';
import { assertMetadataAttributes } from './git-attributes.ts';
import { isMetadata } from './metadata-paths.ts';
import { draftChanges } from './research-draft.ts';

export interface ConversationChanges {
  readonly conversations?: readonly ConversationMeta[];
  readonly turns?: readonly Turn[];
  readonly removeTurns?: readonly { readonly conversation: string; readonly id: string }[];
  readonly removeConversations?: readonly string[];
}

/** Commits what was said; the research itself stays untouched and needs no check. */
export async function saveConversations(
  room: ResearchRoom,
  {
    conversations = [],
    turns = [],
    removeTurns = [],
    removeConversations = [],
  }: ConversationChanges,
  { message = '更新对话记录' }: { message?: string } = {},
): Promise<{ beforeRevision: Revision | null; revision: Revision | null }> {
  const { git } = room.repository;
  const before = await git.revision();
  const draft = draftChanges(await room.contexts.read(before), { conversations, turns });
  await settleAll([
    git.clean(['yarex/conversations'], { counts: isMetadata }),
    assertMetadataAttributes(git, [...draft.documents.keys()]),
  ]);
  // A conversation goes with its whole folder, so its turns need not be listed; a single turn goes
  // as one file.
  const removePaths = [
    ...removeTurns.map(({ conversation, id }) => turnPath(conversation, id)),
    ...removeConversations.map((id) => dirname(conversationPath(id))),
  ];
  // Empty changes give 0 + 0, so the revision before is also the one after, and both are null if
  // `git.revision()` gave null.
  if (draft.documents.size + removePaths.length === 0) {
    return { beforeRevision: before, revision: before };
  }
  // A whole turn would be lost because an agent has staged, edited or ignored one file meanwhile.
  const files = await findCommittableFiles(room.repository, draft.files, { allowMissing: true });
  const revision = await commitDraft(room, { draft, files, removePaths, before, message });
  return { beforeRevision: before, revision };
}
