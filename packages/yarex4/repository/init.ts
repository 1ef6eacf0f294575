/*
 * Starts a research in a folder: it makes the manifest, finds or creates the Git repository, and
 * commits the first files in one go. Everything that can refuse runs before a file of the research
 * is written: the manifest is validated, leftovers of a killed writer are undone, and an occupied
 * `yarex` stops the call. Under the write lock the file contents are then built in memory,
 * written, checked for their Git attributes and committed against the tip read at the start. Files
 * that the user already has are extended at their end and not replaced.
 */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { failure } from '#base/failure';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { canvasPath, conversationPath, json, recordPath } from '#yarex4/format';
import type { Git } from '#yarex4/git';
import { gitRoot } from '#yarex4/git-root';
import { safePath } from '#yarex4/safe-path';
import { validateFormat } from '#yarex4/validate';
import { changeFiles } from './file-changes.ts';
import { assertMetadataAttributes } from './git-attributes.ts';
import { agentsGuide, recordReadme } from './guide.ts';
import { manifestPath } from './metadata-paths.ts';
import { recoverWrites } from './recover-writes.ts';
import { withWriteLock } from './write-lock.ts';

export interface InitOptions {
  /** Default: the name of the folder. */
  readonly name?: string;
  /**
   * Sends large content through Git LFS: five top-level folders in format 4.1, `yarex/assets` in
   * format 4. `assertReady` refuses it when Git LFS cannot be found.
   */
  readonly lfs?: boolean;
  /**
   * Decides the manifest's format and which attribute rules are written; 4.1 when left out.
   */
  readonly formatVersion?: '4' | '4.1';
  readonly environment?: NodeJS.ProcessEnv;
}

/** Makes a folder a research repository, with one commit. */
export async function initRepository(folder: string, options: InitOptions = {}): Promise<Git> {
  const { formatVersion = '4.1', environment } = options;
  // Validated before `mkdir`, so a name or version that the format refuses leaves no folder
  // behind. `resolve` comes first because `basename('.')` would be just a dot, while the resolved
  // path ends in the folder's real name.
  const manifest = validateFormat({
    format: `yarex.repository/${formatVersion}`,
    id: randomUUID(),
    name: options.name ?? basename(resolve(folder)),
  });
  await mkdir(folder, { recursive: true });
  const { directory, git, existing } = await gitRoot(folder, { environment });
  // Has to come before `isTaken`: files that a killed attempt left in `yarex` would otherwise
  // count as a research that exists.
  if (existing) await recoverWrites(git);
  if (await isTaken(join(directory, 'yarex'))) {
    throw failure('E_PATH', 'yarex 已存在；请打开已有研究，不能覆盖或合并同名内容。');
  }
  // Read before `git init`, which puts `.git` into the folder, so that it would no longer be
  // empty.
  const isFresh = !existing && (await readdir(directory)).length === 0;
  if (!existing) {
    // Something named `.git` is there although no repository was found, so an `init` here would
    // work on top of data that Git could not read.
    if (await lstat(join(directory, '.git')).catch(nothingIfMissing)) {
      throw failure('E_GIT', '现有 Git 元数据无法读取，不会重新初始化覆盖。');
    }
    await git.run(['init', '--quiet']);
  }
  await withWriteLock(directory, async () => {
    // Read inside the lock and handed to the commit, which thereby names the tip that this work
    // started from.
    const expectedHead = await git.tip();
    await assertReady(git, options);
    // The keys serve twice, as the files to write and as the paths to commit, so nothing else in
    // the user's folder enters the commit.
    const files = new Map<string, string | Uint8Array>([
      [manifestPath, json(manifest)],
      ['yarex/README.md', recordReadme(manifest.format)],
      ['.gitattributes', await extend(directory, '.gitattributes', attributeRules(options))],
      ['.gitignore', await extend(directory, '.gitignore', '/.sylvent/\n')],
    ]);
    if (isFresh) files.set('AGENTS.md', agentsGuide);
    await changeFiles(directory, async (changes) => {
      await changes.write(files);
      // Comes after the write, when the extended `.gitattributes` is in place, and before the
      // commit, so that a refusal leaves no commit.
      await assertMetadataAttributes(git, [manifestPath, 'yarex/README.md', ...futureNames()]);
      await git.commit([...files.keys()], {
        message: `建立 YAREX ${formatVersion} 研究`,
        expectedHead,
      });
    });
  });
  return git;
}

/** An attempt that failed leaves empty folders, which are in nobody's way. */
async function isTaken(path: string): Promise<boolean> {
  const entry = await lstat(path).catch(nothingIfMissing);
  // A missing entry gives false, and anything that is no folder gives true. `lstat` does not
  // follow links, so a symbolic link named `yarex` is taken too, wherever it points.
  if (!entry?.isDirectory()) return entry !== null;
  const entries = await readdir(path, { recursive: true, withFileTypes: true });
  return entries.some((each) => !each.isDirectory());
}

async function assertReady(git: Git, { lfs }: InitOptions): Promise<void> {
  await git.clean(['.gitattributes', '.gitignore']);
  // Both commands print nothing when they find nothing, so any output means a hit. The first asks
  // the index, the second the history of all refs: a file deleted long ago still shows there, and
  // an ignore rule does not affect what Git already tracks.
  const tracked = await git.run(['ls-files', '-z', '--', '.sylvent']);
  const committed = await git.run(['log', '--all', '-1', '--format=%H', '--', '.sylvent']);
  if (tracked || committed) {
    throw failure(
      'E_PRIVATE_TRACKED',
      '.sylvent 已被跟踪或出现在 Git 历史中，需先核实公开范围；不会改写历史。',
    );
  }
  if (lfs && (await git.find(['lfs', 'version'])) === null) {
    throw failure('E_GIT', '选择了 LFS，请先安装 Git LFS；尚未写入研究。');
  }
}

/**
 * Takes the raw options, so the default version is repeated here and must stay equal to the one in
 * `initRepository`. In Git a later line wins over an earlier one for the same attribute, so these
 * rules, added at the end, override the user's own above them. Format 4.1 gives six lines without
 * LFS and eleven with it; format 4 gives six either way.
 */
function attributeRules({ formatVersion = '4.1', lfs }: InitOptions): string {
  const text = 'text eol=lf -filter diff merge';
  const large = 'filter=lfs diff=lfs merge=lfs -text';
  const rules = [
    `# YAREX ${formatVersion}`,
    `yarex/manifest.json ${text}`,
    `yarex/records/*.json ${text}`,
    `yarex/canvases/*.json ${text}`,
    `yarex/README.md ${text}`,
  ];
  if (formatVersion === '4') {
    rules.push(`yarex/assets/** ${lfs ? large : '-filter -text -diff'}`);
  } else {
    rules.push(`yarex/conversations/**/*.json ${text}`);
    const folders = ['papers', 'materials', 'uploads', 'experiments', 'charts'];
    if (lfs) rules.push(...folders.map((folder) => `${folder}/** ${large}`));
  }
  return `\n${rules.join('\n')}\n`;
}

/** The user's own file with more lines at its end; its bytes stay, whatever their encoding. */
async function extend(directory: string, name: string, lines: string): Promise<Uint8Array> {
  const file = await safePath(directory, name);
  const before = (await readFile(file).catch(nothingIfMissing)) ?? Buffer.alloc(0);
  // The last line may lack its newline. Without this check a `.gitignore` ending in `dist` would
  // become `dist/.sylvent/`, which spoils both rules. An empty or missing file needs no newline.
  const isOpen = before.length > 0 && before.at(-1) !== 0x0a;
  return Buffer.concat([before, Buffer.from(`${isOpen ? '\n' : ''}${lines}`)]);
}

/** Names of files that will come: attributes set elsewhere must not put a filter on them. */
function futureNames(): string[] {
  // A random id matches no rule written for one particular file, so these paths show how records,
  // canvases and conversations fare in general. No file is made for them.
  const id = randomUUID();
  return [recordPath(id), canvasPath(id), conversationPath(id)];
}
