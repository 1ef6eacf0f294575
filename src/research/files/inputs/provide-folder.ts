import { runLimited } from '#base/run-limited';
import { safeRelativePath } from '#core/workfiles/safe-names';
import type { InputFile, InputPlaces } from './input-places.ts';

interface FolderFile extends InputFile {
  /** Where it lies in the folder. */
  readonly path: string;
}

/** The folder as the user keeps it, if all of it is there; else a copy of every file. */
export async function provideFolder(
  places: InputPlaces,
  files: readonly FolderFile[],
  { folder }: { folder: string },
): Promise<string> {
  const own = await findOwnFolder(places, files);
  if (own) return own;
  const used = new Set<string>();
  const copies = files.map((file) => ({ file, path: safeRelativePath(file.path, used) }));
  await runLimited(copies, ({ file, path }) => places.copy(file, `${folder}/${path}`), {
    limit: 8,
  });
  return places.pathOf(folder);
}

async function findOwnFolder(
  places: InputPlaces,
  files: readonly FolderFile[],
): Promise<string | null> {
  const findFolder = async (file: FolderFile) => {
    const own = await places.findOwn(file);
    return own?.endsWith(`/${file.path}`) ? own.slice(0, -file.path.length - 1) : null;
  };
  const folders = new Set(await runLimited(files, findFolder, { limit: 8 }));
  const [folder = null] = folders;
  return folders.size === 1 ? folder : null;
}
