/*
 * Gives tests a research of their own and short helpers that write into it. `archive` stores text
 * and returns a reference, which `save` then takes among a record's `refs`; the body names that
 * file by the reference's key.
 */
import { archive } from '#research/files/archive';
import { ResearchProject } from '#research/fixture';
import { newRecord } from '#research/records/new-record';
import type { ArchiveOptions } from '#yarex4/content';
import type { Reference } from '#yarex4/types';

interface FileOptions extends ArchiveOptions {
  readonly key?: string;
  readonly mediaType?: string;
}

/** A new research, with short ways to put records and files into it. */
export async function openResearch() {
  const project = await ResearchProject.create();
  const research = await project.openResearch();
  const save = (type: string, body: object, refs: readonly Reference[] = []) => {
    const record = newRecord(type, { refs, body });
    // `saveRecord` commits, which is only allowed within `mutate`; the helpers must therefore not
    // be called from inside another `mutate`.
    return research.mutate(() => research.saveRecord(record));
  };
  return {
    project,
    research,
    save,
    saveCard: (title: string, refs?: readonly Reference[]) =>
      save('card', { title, content: 'text' }, refs),
    /** The reference to a file with this text. */
    async archive(
      text: string,
      { key = 'content', mediaType = 'text/plain', ...options }: FileOptions = {},
    ): Promise<Reference> {
      const target = await archive(research, Buffer.from(text), { mediaType, ...options });
      // The default key doubles as the role; a file under another key, such as a folder's entry,
      // gets the role `file`.
      return { key, rel: key === 'content' ? key : 'file', target };
    },
  };
}
