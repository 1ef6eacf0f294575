/*
 * Opens the project folder or the folder of the user's data in the system's file manager. The page
 * sends a name, which is looked up in a fixed map, and the folder found there is created if needed
 * and handed to the platform's opener. A success means that the opener has started, not that a
 * window is showing.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failure } from '#base/failure';
import { userSettingsPath } from '#config/user-paths';
import { present } from '#host/present';
import { post } from '#host/router';

export const revealRoutes = [
  post('/api/reveal', async (call) => {
    const { space, environment } = call.studio;
    const { which, workspace, manuscript } = await call.json();
    if (workspace) present(null, '在文件管理器中显示文件');
    if (manuscript) present(null, '在文件管理器中显示文稿');
    // The request can only select an entry, so no path from a page reaches the opener.
    const folders = new Map<unknown, string>([
      ['project', space.directory],
      ['data', dirname(userSettingsPath(environment))],
    ]);
    const folder = folders.get(which);
    if (!folder) throw failure('E_INPUT', '只能打开研究空间或本机数据所在的文件夹。');
    // The data folder may not exist before something is saved there. An existing folder is left as
    // it is.
    await mkdir(folder, { recursive: true });
    await openInSystem(folder);
    return { ok: true };
  }),
];

const openers: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' };

/** Shows a folder in the system's file manager, which stays when Sylvent ends. */
async function openInSystem(folder: string): Promise<void> {
  const opener = openers[process.platform] ?? 'xdg-open';
  // The folder is passed as one argument without a shell, so spaces and quotes in it need no
  // escaping. Together, detached, the ignored streams and unref let the host exit without waiting
  // for the program.
  const program = spawn(opener, [folder], { detached: true, stdio: 'ignore' });
  program.unref();
  try {
    // A program that cannot be found reports it through an "error" event, not an exception from
    // spawn. Here once rejects on that event, which leads to the failure below.
    await once(program, 'spawn');
  } catch (cause) {
    throw failure('E_OPENER', `无法打开文件夹：系统中没有 ${opener}。`, { cause });
  }
}
