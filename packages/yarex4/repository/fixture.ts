import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { WorkTree } from '#yarex4/git/fixture';
import { YarexRepository } from '#yarex4/repository';
import type { InitOptions } from './init.ts';

/** A project folder in a home of its own, with a research in it once `init` has run. */
export class Project extends WorkTree {
  init(options?: InitOptions): Promise<YarexRepository> {
    return YarexRepository.init(this.directory, { environment: this.environment, ...options });
  }

  open(): Promise<YarexRepository> {
    return YarexRepository.open(this.directory, { environment: this.environment });
  }

  /** What the user does in an editor. */
  async replace(name: string, [old, text]: readonly [string, string]): Promise<void> {
    const file = join(this.directory, name);
    await writeFile(file, (await readFile(file, 'utf8')).replace(old, text));
  }

  /** Every file but git's own, also the private ones that nobody cleaned up. */
  async files(): Promise<Record<string, string>> {
    const entries = await readdir(this.directory, { recursive: true, withFileTypes: true });
    const files = entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name));
    const texts = files
      .sort()
      .map(async (file) => [relative(this.directory, file), await readFile(file, 'utf8')]);
    return Object.fromEntries(
      await Promise.all(texts).then((all) => all.filter(([name]) => !name?.startsWith('.git/'))),
    );
  }
}

export function card(title: string, more: object = {}) {
  return { title, content: '', ...more };
}
