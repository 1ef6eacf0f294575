/*
 * Checks what a page sends as the start of a new project and turns it into the first message of
 * its conversation. `assertStarter` only refuses: a source folder or a PDF is looked up on disk,
 * while a link merely has to be more than blanks. `makeFirstTurn` repeats none of these checks; it
 * streams a paper into the project through `attach` and names the resulting path in the request.
 * Both read the untyped input through `Object` and `textOf`, so a missing or odd value becomes
 * empty text rather than a TypeError.
 */
import { open, stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { failure } from '#base/failure';
import { saveUpload } from '#host/uploads';
import { projectManifest } from '#research/projects';
import { type Language, supportedLanguage } from '#rules/languages/languages';
import { isSameOrSubdirectory } from '#rules/project-names';

/** The first message in the conversation of a new project. */
export interface FirstTurn {
  readonly request: string;
  readonly operation: { readonly kind: 'import-project' | 'import-paper' };
  readonly uiLanguage?: Language;
}

/** What a page says a new project begins with. All of it may be missing or nonsense. */
interface Starter {
  readonly kind?: unknown;
  readonly uiLanguage?: unknown;
  readonly folderPath?: unknown;
  readonly requestText?: unknown;
  readonly filePath?: unknown;
  readonly filename?: unknown;
  readonly url?: unknown;
}

/** Fails when a project in `directory` cannot begin with this. */
export async function assertStarter(starter: unknown, directory: string): Promise<void> {
  // `Object(null)` and `Object(undefined)` give an empty object, so a missing starter has no kind
  // and passes.
  const { kind, folderPath, filePath, url }: Starter = Object(starter);
  if (kind === 'folder') await assertFolder(textOf(folderPath), directory);
  // Without a `filePath` nothing is checked here, and `makeFirstTurn` returns null for it. A path
  // that is no string, such as 7, becomes empty text and fails the PDF test.
  if (kind === 'paper-file' && filePath) await assertPaper(textOf(filePath));
  if (kind === 'paper-url' && !textOf(url).trim()) {
    throw refusal('请输入论文链接、arXiv 或 DOI。');
  }
}

async function assertFolder(folder: string, directory: string): Promise<void> {
  if (!(await findEntry(folder))?.isDirectory()) throw refusal(`目录不存在：${folder}`);
  if (await projectManifest(folder)) {
    throw refusal(`「${folder}」已经是 Sylvent 项目，用“打开项目”打开它。`);
  }
  // The source is made absolute first, so that both paths can be compared: from `/a/src`, a
  // project at `/a/src/new` is refused.
  if (isSameOrSubdirectory(resolve(folder), directory)) {
    throw refusal('新项目不能建在来源目录内部，请更换保存位置或项目名称。');
  }
}

async function assertPaper(file: string): Promise<void> {
  if (!/\.pdf$/i.test(file)) throw refusal('请选择 PDF 论文文件。');
  if (!(await findEntry(file))?.isFile()) throw refusal(`文件不存在：${resolve(file)}`);
}

function findEntry(path: string) {
  return stat(path).catch(() => null); // what nobody can look at is not there for us either
}

/** Puts a paper into the project in `directory`; null when the project begins with nothing. */
export async function makeFirstTurn(
  starter: unknown,
  directory: string,
): Promise<FirstTurn | null> {
  const { kind, folderPath, filePath, filename, ...fields }: Starter = Object(starter);
  const uiLanguage = supportedLanguage(fields.uiLanguage) ?? undefined;
  if (kind === 'folder') {
    const verb = uiLanguage === 'en' ? 'Import existing project: ' : '导入已有项目：';
    // The page's own text wins. When it is blank, the folder `/a/src` gives `Import existing
    // project: /a/src` in English and the Chinese wording for any other language or none.
    const request = textOf(fields.requestText).trim() || verb + textOf(folderPath);
    return { request, operation: { kind: 'import-project' }, uiLanguage };
  }
  const operation = { kind: 'import-paper' } as const;
  if (kind === 'paper-file' && filePath) {
    const path = await attach(directory, { file: textOf(filePath), filename: textOf(filename) });
    return { request: `附上文件：\`${path}\``, operation, uiLanguage };
  }
  // Another kind gives false and a blank link gives empty text; both end in null below.
  const url = kind === 'paper-url' && textOf(fields.url).trim();
  return url ? { request: url, operation, uiLanguage } : null;
}

async function attach(
  workspace: string,
  { file, filename }: { file: string; filename: string },
): Promise<string> {
  // The handle is closed when this function is left, also by an error. The `await` in the return
  // matters: without it the file would be closed while the upload still reads from it.
  await using paper = await open(file);
  const input = paper.createReadStream();
  return await saveUpload({ workspace, filename: filename || basename(file), input });
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function refusal(message: string): Error {
  return failure('E_INPUT', message);
}
