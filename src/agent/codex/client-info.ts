import { readFile } from 'node:fs/promises';

/** How Sylvent introduces itself to Codex. */
export const clientInfo = { name: 'sylvent', title: 'Sylvent', version: await readVersion() };

async function readVersion(): Promise<string> {
  try {
    const manifest = await readFile(new URL('../../../package.json', import.meta.url), 'utf8');
    return JSON.parse(manifest).version;
  } catch {
    return '0.0.0'; // it is only an introduction
  }
}
