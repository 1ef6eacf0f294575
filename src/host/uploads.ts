import { mkdir, open, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { Readable } from 'node:stream';
import { codeOf, failure } from '#base/failure';
import { containedPath } from '#core/workfiles/contained-path';
import { crossPlatformBasename, safeFilename } from '#core/workfiles/safe-names';
import { nothingIfMissing } from '#system/nothing-if-missing';

export interface Upload {
  /** The folder in which the conversations work. */
  readonly workspace: string;
  /** As the sender's computer has it, with or without a path. */
  readonly filename: string;
  readonly input: Uint8Array | Readable;
}

/** Keeps a file beside those that are there already; returns its path in the workspace. */
export async function saveUpload({ workspace, filename, input }: Upload): Promise<string> {
  const lastPart = crossPlatformBasename(filename.toWellFormed());
  const { name, ext } = parse(safeFilename(lastPart.replaceAll('`', '_'), '附件'));
  try {
    await containedPath(workspace, 'uploads').catch(nothingIfMissing); // refuses a link
    await mkdir(join(workspace, 'uploads'), { recursive: true });
    for (let number = 1; ; number++) {
      const path = `uploads/${name}${number === 1 ? '' : `-${number}`}${ext}`;
      if (await writeNew(join(workspace, path), input)) return path;
    }
  } catch (error) {
    const code = codeOf(error) ?? '';
    throw messages[code] ? failure(code, messages[code], { cause: error }) : error;
  }
}

const notWritable = '项目目录无法写入，请检查权限后重试。';

const messages: Readonly<Record<string, string>> = {
  EACCES: notWritable,
  EPERM: notWritable,
  ENOSPC: '磁盘空间不足，腾出空间后重试。',
  EFBIG: '文件超出当前磁盘支持的大小。',
};

/** False when the name is taken; the input is then still unread. */
async function writeNew(file: string, input: Upload['input']): Promise<boolean> {
  const handle = await open(file, 'wx').catch((error) => {
    if (codeOf(error) === 'EEXIST') return null;
    throw error;
  });
  if (!handle) return false;
  try {
    await handle.writeFile(input).finally(() => handle.close());
    return true;
  } catch (error) {
    await rm(file, { force: true }).catch(() => {}); // what went wrong first is what counts
    throw error;
  }
}
