import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { nothingIfMissing } from '#system/nothing-if-missing';
import type { Git } from '#yarex4/git';

/** Keeps what the workbench writes out of the user's commits, without touching a shared file. */
export async function excludeFromGit(git: Git, patterns: readonly string[]): Promise<void> {
  try {
    const path = (await git.run(['rev-parse', '--git-path', 'info/exclude'])).trim();
    const file = resolve(git.directory, path);
    const text = (await readFile(file, 'utf8').catch(nothingIfMissing)) ?? '';
    const present = new Set(text.split('\n').map((line) => line.trim()));
    const missing = ['/.sylvent/', ...patterns].filter((pattern) => !present.has(pattern));
    if (missing.length === 0) return;
    await mkdir(dirname(file), { recursive: true });
    await appendFile(file, `${text && !text.endsWith('\n') ? '\n' : ''}${missing.join('\n')}\n`);
  } catch {
    // the files only show up as new ones
  }
}
