/*
 * Decides where a new project may lie and lists the folders to choose from. Both ways of naming a
 * project share checkParent, and they only compute a path: no folder is made here. Refusals and
 * read errors become E_INPUT failures with a message meant for the user.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import type { FolderList } from '#api/projects';
import { codeOf, failure, messageOf } from '#base/failure';
import { runLimited } from '#base/run-limited';
import { exists } from '#core/files';
import { sanitizeProjectFolderName } from '#rules/project-names';
import { holdsResearch } from './manifest.ts';

export interface NewProject {
  readonly name: string;
  readonly directory: string;
  /** The user gave no name. */
  readonly autoNamed?: true;
}

interface ParentOptions {
  /** The folder above is made together with the project. */
  readonly allowMissingParent?: boolean;
}

/** Where a project of this name will lie; whether something lies there already is not looked at. */
export async function newProjectDirectory(
  parent: unknown,
  name: unknown,
  options?: ParentOptions,
): Promise<NewProject> {
  // Anything but a string counts as no name, so untyped input ends in the same refusal as a blank
  // one.
  const title = typeof name === 'string' ? name.trim() : '';
  if (!title) throw refusal('请填写项目名。');
  if (title.length > 60) throw refusal('项目名不超过 60 个字。');
  // Separators would make the title a path of several parts, and a leading dot would hide the
  // folder from listFolders.
  if (/^\.|[/\\:\0]/.test(title)) throw refusal('项目名不能含 / \\ : 或以 . 开头。');
  return { name: title, directory: join(await checkParent(parent, options), title) };
}

/** The same; without a name the first free one is taken. */
export async function resolveNewProjectDirectory(
  parent: unknown,
  name: unknown,
  { fallbackName = '未命名研究', ...options }: ParentOptions & { fallbackName?: string } = {},
): Promise<NewProject> {
  // A given name is used as it is or refused; it never gets a number, even when the folder exists.
  if (typeof name === 'string' && name.trim()) return newProjectDirectory(parent, name, options);
  const folder = await checkParent(parent, options);
  // Nothing usable may be left of the fallback name, and then the default takes its place.
  const base = sanitizeProjectFolderName(fallbackName, 52) || '未命名研究';
  // The first try has no number: `x`, then `x 2`, up to `x 999`. Nothing is reserved, so the name
  // is free only as of this look.
  for (let number = 1; number <= 999; number++) {
    const title = number === 1 ? base : `${base} ${number}`;
    const directory = join(folder, title);
    if (!(await exists(directory))) return { name: title, directory, autoNamed: true };
  }
  throw refusal('无法自动生成可用的项目目录名，请手动填写项目名称。');
}

/** What there is to choose from in a folder, without hidden folders and links. */
export async function listFolders(directory: string): Promise<FolderList> {
  const path = resolve(directory);
  const entries = await readdir(path, { withFileTypes: true }).catch((cause) => {
    throw failure('E_INPUT', explain(path, cause), { cause });
  });
  // With file types, a link reports itself as a link and not as a directory, which is what leaves
  // links out.
  const names = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map((entry) => entry.name)
    .sort(new Intl.Collator('zh-CN').compare);
  // holdsResearch gives false instead of rejecting, so one unreadable folder cannot fail the whole
  // list.
  const describe = async (name: string) => {
    const folder = join(path, name);
    return { name, path: folder, project: await holdsResearch(folder) };
  };
  // At the root, dirname returns the path itself; null then tells that there is no way up.
  const parent = dirname(path);
  return {
    path,
    parent: parent === path ? null : parent,
    home: homedir(),
    project: await holdsResearch(path),
    folders: await runLimited(names, describe, { limit: 64 }),
  };
}

function explain(path: string, cause: unknown): string {
  const code = codeOf(cause);
  if (code === 'ENOENT') return `目录不存在：${path}`;
  if (code === 'ENOTDIR') return `「${basename(path)}」不是文件夹，请拖入或选择一个文件夹。`;
  return `无法读取目录：${messageOf(cause)}`;
}

async function checkParent(
  parent: unknown,
  { allowMissingParent = false }: ParentOptions = {},
): Promise<string> {
  if (typeof parent !== 'string' || !isAbsolute(parent)) throw refusal('请选择新项目的位置。');
  // stat follows links, so a link to a folder is accepted as a parent. Each error counts as no
  // folder.
  const isFolder = await stat(parent).then(
    (found) => found.isDirectory(),
    () => false,
  );
  if (!isFolder && !allowMissingParent) throw refusal(`位置不存在：${parent}`);
  return parent;
}

function refusal(message: string) {
  return failure('E_INPUT', message);
}
