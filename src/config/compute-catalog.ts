import { chmod, lstat, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, posix, win32 } from 'node:path';
import { failure } from '#base/failure';
import { runAlone } from '#core/run-alone';
import { digestFile } from '#system/digest';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import type { Environment } from './user-paths.ts';

/** Where one list of machines for experiments lies: that of the user, or that of a project. */
export interface CatalogLayer {
  readonly file: string;
  /** Holds nothing but the catalogue and what belongs to it, so that it can be hidden as a whole. */
  readonly directory?: string;
  /** Where older versions have the file. */
  readonly legacy?: string;
}

export function userCatalog(
  { SYLVENT_COMPUTE: named }: Environment = process.env,
  { platform = process.platform } = {},
): CatalogLayer {
  const standard = layerIn(join(homedir(), '.sylvent'));
  const paths = platform === 'win32' ? win32 : posix;
  const file = named ? paths.resolve(named) : standard.file;
  if (file === standard.file) return standard;
  if (platform !== 'win32') return { file };
  // the sandbox of Windows hides folders, also where a file is still to come
  const folder = paths.dirname(file);
  if (paths.basename(folder).toLowerCase() === ownFolder) return { file, directory: folder };
  const directory = paths.join(folder, ownFolder);
  return { file: paths.join(directory, paths.basename(file)), directory, legacy: file };
}

const ownFolder = '.sylvent-compute';

export function projectCatalog(project: string): CatalogLayer & { readonly directory: string } {
  return layerIn(join(project, '.sylvent'));
}

function layerIn(folder: string) {
  const directory = join(folder, 'compute');
  return { file: join(directory, 'catalog.json'), directory, legacy: join(folder, 'compute.json') };
}

/** Moves the file of an older version to its present place, once and for all. */
export async function prepareCatalog({ file, directory, legacy }: CatalogLayer): Promise<void> {
  if (!directory) return;
  const [folder, present] = await Promise.all([directory, file].map(look));
  if (folder && !folder.isDirectory()) {
    throw refusal(`算力配置目录必须是实际文件夹（${directory}）。`);
  }
  if (present && !present.isFile()) throw refusal(`算力配置必须是普通文件（${file}）。`);
  const marker = join(directory, `.${basename(file)}.migrated`);
  if (!legacy || (await look(marker))?.isFile()) return;
  const task = async () => {
    await moveLegacy(legacy, file);
    await writeAtomic(marker, '', 0o600);
  };
  await runAlone(file, { what: '算力目录', task });
}

async function moveLegacy(legacy: string, file: string): Promise<void> {
  const found = await look(legacy);
  if (!found || found.isDirectory()) return;
  if (!found.isFile()) {
    throw refusal(`旧算力配置必须是普通文件（${legacy}），请核对后移入 ${file}。`);
  }
  await chmod(legacy, 0o600);
  if (!(await look(file))) return rename(legacy, file);
  const { sha256 } = await digestFile(legacy);
  if (await holds(file, sha256)) return rm(legacy);
  const backup = join(dirname(file), `legacy-${sha256}.json`);
  if ((await look(backup)) && !(await holds(backup, sha256))) {
    throw refusal(`旧算力配置的备份位置已被占用（${backup}）。`);
  }
  await rename(legacy, backup);
}

async function holds(path: string, sha256: string): Promise<boolean> {
  return !!(await look(path))?.isFile() && (await digestFile(path)).sha256 === sha256;
}

function look(path: string) {
  return lstat(path).catch(nothingIfMissing);
}

function refusal(message: string) {
  return failure('E_STATE', message);
}
