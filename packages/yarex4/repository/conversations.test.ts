/*
 * Saves conversations in real git projects and looks at the outcome from several sides: the
 * context, the last commit in the log and the files on disk. Each test makes its own project with
 * a research in it, so none depends on another. Where reading matters, a second repository is
 * opened on the same folder, which cannot answer from what the saving one remembers.
 */
import { expect, test } from 'vitest';
import { identityOfBytes } from '#yarex4/file-identity';
import { conversationPath, turnPath } from '#yarex4/format';
import type { Turn } from '#yarex4/types';
import { Project } from './fixture.ts';

const createdAt = '2026-01-01T00:00:00Z';
const meta = (id: string) => ({ format: 'yarex.conversation/4.1', id, createdAt });
const turn = (conversation: string, id: string): Turn => ({
  format: 'yarex.turn/4.1',
  id,
  conversation,
  createdAt,
  request: { role: 'user', text: '你好' },
});
/**
 * All `a` sorts before all `b`, so turns can be handed in reversed and must come back sorted.
 */
const [first, second] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];

test('what was said is committed and removed, whatever else the user is working on', async () => {
  const project = await Project.create();
  const research = await project.init();
  await project.write('yarex/records/draft.json', 'not ready');
  const { beforeRevision, revision } = await research.saveConversationData({
    conversations: [meta('start'), meta(first)],
    turns: [turn('start', second), turn('start', first), turn(first, first)],
  });
  const { conversations } = await research.context(revision);
  expect(conversations).toEqual((await (await project.open()).context(revision)).conversations);
  // `toEqual` ignores the order of a map's entries, so the keys are compared as an array: saved as
  // second, first, they are read as first, second.
  expect([...(conversations.get('start')?.turns.keys() ?? [])]).toEqual([first, second]);
  expect(await research.saveConversationData({})).toEqual({
    beforeRevision: revision,
    revision,
  });

  // Removing a conversation takes its whole folder, so its turn needs no entry here; with the one
  // turn taken out of `start` that makes three deletions in the log.
  const removed = {
    removeTurns: [{ conversation: 'start', id: first }],
    removeConversations: [first],
  };
  await research.saveConversationData(removed, { message: '清理' });
  const files = await project.type('log', '-1', '--format=%s', '--name-status', '--no-renames');
  expect(files).toBe(`清理

D\t${conversationPath(first)}
D\t${turnPath(first, first)}
D\t${turnPath('start', first)}
`);
  expect(beforeRevision).not.toBe(revision);
});

test('a conversation that somebody edited is not overwritten', async () => {
  const project = await Project.create();
  const research = await project.init();
  await research.saveConversationData({ conversations: [meta('start')] });
  await project.write(conversationPath('start'), '{}');
  // The commit still holds the old metadata; what stops the save is the edit in the working tree.
  const save = research.saveConversationData({ conversations: [meta('start')] });
  await expect(save).rejects.toMatchObject({ code: 'W_DIRTY_WORKTREE' });
  expect((await project.files())[conversationPath('start')]).toBe('{}');
});

test('contexts leave out what was done during a turn, and cannot be written back without it', async () => {
  const project = await Project.create();
  const research = await project.init();
  const answered = {
    ...turn('start', first),
    response: { status: 'completed', reply: '好', timeline: { messages: ['很长'] } },
  } as const;
  const { revision } = await research.saveConversationData({ turns: [answered] });
  const short = { ...answered, response: { ...answered.response, timeline: null } };
  // Four reads: the saving repository and a newly opened one, each at the commit and in the
  // working tree.
  for (const each of [research, await project.open()]) {
    for (const context of [await each.context(revision), await each.context()]) {
      expect(context.conversations.get('start')?.turns.get(first)).toEqual(short);
    }
  }
  expect(await research.readTurn({ conversation: 'start', id: first })).toEqual(answered);
  // Written back, the shortened turn would replace the stored timeline with null.
  await expect(research.saveConversationData({ turns: [short] })).rejects.toMatchObject({
    code: 'E_FIELD',
  });
});

test.each<[string, (project: Project) => Promise<unknown>]>([
  ['staged', (project) => project.type('add', '-A')],
  ['edited', (project) => project.write('a.md', 'formatted')],
  ['ignored', (project) => project.write('.gitignore', '*.md')],
])('what was said is kept though a file that it cites was %s meanwhile', async (_, change) => {
  const project = await Project.create();
  const research = await project.init();
  await project.write('a.md', 'text');
  // The identity comes from the bytes `text` before the change, so in the edited case the file no
  // longer matches its citation.
  const target = { ...identityOfBytes(Buffer.from('text')), path: 'a.md' };
  const refs = [{ key: 'ext-1', rel: 'input', target }];
  await change(project);
  await research.saveConversationData({ turns: [{ ...turn('start', first), refs }] });
  expect((await research.context()).conversations.get('start')?.turns.size).toBe(1);
  // Even where `git add -A` has staged `a.md`, the commit holds the turn alone.
  expect(await project.type('log', '-1', '--name-only', '--format=')).toBe(
    `${turnPath('start', first)}\n`,
  );
});
