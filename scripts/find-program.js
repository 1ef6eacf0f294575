import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/**
 * The full path of the first program of this name on PATH, if any.
 * @param {string} name
 * @returns {string | undefined}
 */
export function findProgram(name) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  if (process.platform !== 'win32') folders.push('/usr/sbin'); // servers, which only root has on PATH
  const endings = process.platform === 'win32' ? ['.exe', '.cmd'] : [''];
  for (const file of folders.flatMap((folder) => endings.map((end) => join(folder, name + end)))) {
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // not in this folder
    }
  }
}
