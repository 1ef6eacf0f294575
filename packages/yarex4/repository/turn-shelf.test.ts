/*
 * Checks that turns parsed at one opening of a project are not parsed again at the next. Each
 * opening builds a fresh project and counts the calls to `documents.read` while its context loads.
 * The cases build on each other: the shelf that one opening writes is what the next one finds.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Turn } from '#yarex4/types';
import { Project } from './fixture.ts';

function answered(id: string): Turn {
  return {
    format: 'yarex.turn/4.1',
    id,
    conversation: 'start',
    createdAt: '2026-01-01T00:00:00Z',
    request: { role: 'user', text: '你好' },
    response: { status: 'completed', timeline: { messages: ['很长'] } },
  };
}

test('a project opened again reads only the turns that it has not seen', async () => {
  const project = await Project.create();
  const research = await project.init();
  const save = async (digit: string) => {
    await research.saveConversationData({ turns: [answered(digit.repeat(64))] });
    return research.git.revision();
  };
  /** What each opening says, and how many turns were parsed for it. */
  const open = async () => {
    const again = await project.open();
    // Set only after `open`, so that what opening itself parses does not count.
    const parsing = vi.spyOn(again.documents, 'read');
    const { conversations } = await again.context(await again.git.revision());
    const read = parsing.mock.calls.length - 1; // without the manifest
    return { turns: [...(conversations.get('start')?.turns.values() ?? [])], read };
  };
  await save('a');
  // Two calls, the manifest and turn a, less one.
  expect((await open()).read).toBe(1);
  await save('b');
  const { turns, read } = await open();
  // Turn a now comes from the shelf, only b is parsed.
  expect(read).toBe(1);
  expect(turns.map(({ response }) => response?.timeline)).toEqual([null, null]);

  const shelf = join(project.directory, '.sylvent/state/turns.jsonl');
  // An unreadable shelf counts as an empty one: both turns are parsed again, with the same result.
  await writeFile(shelf, 'damaged');
  expect(await open()).toEqual({ turns, read: 2 });
  await rm(shelf);
  expect(await open()).toEqual({ turns, read: 2 });
});
