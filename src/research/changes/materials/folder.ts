/*
 * Lists a folder, plans a key and a place for each file, then archives them and returns one
 * reference per file with a matching directory entry. Planning is finished before archiving
 * starts, so a refused path or too many files leave nothing half copied.
 */
import { join } from 'node:path';
import { byteOrder } from '#base/byte-order';
import { failure } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { listFiles } from '#core/workfiles/inventory';
import { safeRelativePath } from '#core/workfiles/safe-names';
import { englishSlug } from '#core/workfiles/slugs';
import { archive } from '#research/files/archive';
import type { ResearchRoom } from '#research/research-room';
import type { MaterialPart } from './material-part.ts';

/** Takes a folder into the workspace; files that lie there already stay where they are. */
export async function archiveFolder(
  room: Pick<ResearchRoom, 'core' | 'objects'>,
  folder: string,
  { title }: { title: string },
): Promise<MaterialPart> {
  // Sorting fixes the numbering of the keys, whatever order the listing has.
  const paths = (await listFiles(folder, { ignore: isPrivate })).sort(byteOrder);
  if (paths.length === 0) throw failure('E_INPUT', '文件夹里没有可以收存的文件。');
  if (paths.length > fileLimit) {
    const message = `文件夹里有 ${paths.length} 个文件，一份材料记不下；请分成几份，或先打包成一个文件。`;
    throw failure('L_RESOURCE_LIMIT', message);
  }
  const place = `materials/${englishSlug(title, { fallback: 'dataset' })}`;
  const used = new Set<string>();
  // `file-1` is the first path; entries and references are joined by this key alone.
  const files = paths.map((path, index) => ({
    path,
    key: `file-${index + 1}`,
    preferredPath: `${place}/${safeRelativePath(path, used)}`,
  }));
  const archiveEntry = async ({ path, key, preferredPath }: (typeof files)[number]) => {
    const source = join(folder, path);
    // A file that stays gets no preferred path.
    const stays = await room.core.content.resolveExistingWorkspaceSource(source);
    return {
      key,
      rel: 'file',
      target: await archive(room, source, stays ? {} : { preferredPath }),
    };
  };
  // At most 32 files are archived at a time.
  const refs = await runLimited(files, archiveEntry, { limit: 32 });
  const entries = files.map(({ path, key }) => ({ path, file: key }));
  return { refs, body: { directory: { selection, excluded, entries } } };
}

/** Their references alone would fill the 8 MiB that a record may have. */
const fileLimit = 20_000;

const selection = '用户或 Agent 明确选择的目录，按宿主忽略规则收存。';
const excluded = [
  '虚拟环境与依赖缓存',
  '.sylvent、.aws、.ssh、.codex 目录',
  '.env 与 .env.* 环境文件',
];

/** Whether a file or folder is made to hold keys or private state. */
function isPrivate(path: string): boolean {
  // The pattern is anchored at the end: `.ssh` and `b/.env.local` match, `.ssh/id` does not. A
  // private folder is therefore skipped as a whole, when it is itself tested.
  return /(?:^|\/)\.(?:sylvent|aws|ssh|codex|env(?:\.[^/]*)?)$/.test(path);
}
