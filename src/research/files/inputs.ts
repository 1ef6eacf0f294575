/*
 * Turns a board node or the reading copy of a paper into files in a workplace, and answers with
 * their paths there. The record is loaded first; findFile then picks from its references the files
 * to provide, and InputPlaces decides between the user's own file and a copy. Names of copies are
 * built from hashes, so asking again for the same input leads to the same path.
 */
import { type ByteIdentity, sha256 } from '#core/files';
import { safeFilename } from '#core/workfiles/safe-names';
import type { ResearchRoom } from '#research/research-room';
import type { BoardNode, ReadingCopyView } from '#view/board';
import { hexOf } from '#yarex4/file-identity';
import { isType, type YarexRecord } from '#yarex4/types';
import { type InputFile, InputPlaces, type Workplace } from './inputs/input-places.ts';
import { provideFolder } from './inputs/provide-folder.ts';

type Room = Pick<ResearchRoom, 'core' | 'objects' | 'native'>;

/** Puts a card or material into a workspace, and tells its path; null for a material without files. */
export async function provideNode(
  room: Room,
  node: Pick<BoardNode, 'record' | 'content'>,
  workplace: Workplace,
): Promise<string | null> {
  const places = new InputPlaces(room, workplace);
  const record = await room.native(node.record);
  // Hashing the id gives a short name that stays the same when the title or text changes.
  const name = sha256(node.record).slice(0, 16);
  if (!isType(record, 'material')) return places.write(node.content, `inputs/cards/${name}.md`);
  const { title, content = '', directory } = record.body;
  const folder = `inputs/materials/${name}`;
  if (directory) {
    // Entries without a file reference are left out. The path within the folder is added beside
    // ownPath, since provideFolder compares the two to find the user's folder.
    const files = directory.entries.flatMap(({ path, file: key }) => {
      const file = findFile(record, key);
      return file ? { ...file, path } : [];
    });
    return provideFolder(places, files, { folder });
  }
  const file = findFile(record, content);
  return file && places.provide(file, `${folder}/${safeFilename(title)}`);
}

/** Puts the text of a paper into a workspace, and the file that describes its structure. */
export async function provideReadingCopy(
  room: Room,
  copy: ReadingCopyView | null | undefined,
  workplace: Workplace,
): Promise<{ copyPath: string | null; structurePath: string | null }> {
  if (!copy) return { copyPath: null, structurePath: null };
  const { id, name, structure } = copy;
  const places = new InputPlaces(room, workplace);
  const record = await room.native(id).catch(() => null); // the files can be had without it
  const provide = ({ sha256: hash, byteSize }: ByteIdentity, [key, filename]: [string, string]) => {
    // Hash and size come from the view; the record only adds where the user keeps the file.
    // Without it there is no own path, so a copy is made even in the project folder.
    const ownPath = record ? findFile(record, key)?.ownPath : undefined;
    const path = `inputs/materials/${hash.slice(0, 12)}-${filename}`;
    return places.provide({ sha256: hash, byteSize, ownPath }, path);
  };
  const copyPath = await provide(copy, ['content', safeFilename(name)]);
  const structurePath = structure
    ? await provide(structure, ['structure', 'paper-structure.json'])
    : null;
  return { copyPath, structurePath };
}

function findFile({ refs }: YarexRecord, key: string): InputFile | null {
  const target = refs.find((reference) => reference.key === key)?.target;
  // A reference to something other than a file counts as none, and so does a key that no reference
  // has.
  if (target?.kind !== 'file') return null;
  return { sha256: hexOf(target.digest), byteSize: target.size, ownPath: target.path };
}
