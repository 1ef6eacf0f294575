import { readFile, readlink, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { failure, messageOf } from '#base/failure';
import { isObject } from '#base/is-object';
import { runAlone } from '#core/run-alone';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';

export type JsonMap = Readonly<Record<string, unknown>>;

interface Kind {
  /** Names a file of this kind in messages. */
  readonly what: string;
  /** Says that a file cannot be read; the reason follows. */
  readonly unreadable: (file: string) => string;
  readonly end?: string;
}

export interface JsonFiles {
  /** The object in a file; an empty one when there is no file. */
  read(file: string): Promise<JsonMap>;
  /** Nobody else writes the file meanwhile. The same object given back means: leave it as it is. */
  change(file: string, change: (stored: JsonMap) => JsonMap | Promise<JsonMap>): Promise<JsonMap>;
}

/** Private files of the user's that hold one JSON object and that several processes change. */
export function createJsonFiles({ what, unreadable, end = '' }: Kind): JsonFiles {
  const read = async (file: string) => {
    try {
      return parseMap((await readFile(file, 'utf8').catch(nothingIfMissing)) ?? '{}');
    } catch (cause) {
      throw failure('E_STATE', `${unreadable(file)}：${messageOf(cause)}`, { cause });
    }
  };
  return {
    read,
    async change(file, change) {
      const target = await followLinks(file);
      const task = async () => {
        const stored = await read(file);
        const changed = await change(stored);
        if (changed !== stored) {
          await writeAtomic(target, JSON.stringify(changed, null, 2) + end, 0o600);
        }
        return changed;
      };
      return runAlone(target, { what, task });
    },
  };
}

/** Without a prototype: whatever name is looked up, only what the file holds is found. */
function parseMap(text: string): JsonMap {
  try {
    const value: unknown = JSON.parse(text);
    if (isObject(value)) {
      return Object.assign(Object.create(null), value);
    }
  } catch {
    // the parser's own message quotes the text, and with it a key
  }
  throw new Error('内容不是有效的 JSON 对象。');
}

/** Where a file really lies or will lie. People keep links to such files, and they stay links. */
export async function followLinks(file: string): Promise<string> {
  const found = await realpath(file).catch(nothingIfMissing);
  const folder = dirname(file);
  if (found || folder === file) return found ?? file; // a drive can be missing as well
  const realFolder = await followLinks(folder);
  const target = await readlink(file).catch(() => null); // nothing at all, or a link to nothing yet
  return target === null
    ? join(realFolder, basename(file))
    : followLinks(resolve(realFolder, target));
}
