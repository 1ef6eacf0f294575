import { readFile, stat } from 'node:fs/promises';
import { isScriptEntry } from './program.ts';

/**
 * Whether the program that was named in place of Codex is a script that takes a single prompt and
 * prints events. All others are spoken with as an app server.
 */
export async function isLegacyExecStub(path?: string | null): Promise<boolean> {
  const program = path?.trim();
  if (!program) return false;
  if (isScript(program)) return isStub(program);
  return (await isStub(program)) || isStub(`${program}.mjs`); // a launcher and its script
}

async function isStub(file: string): Promise<boolean> {
  const text = await readScript(file);
  if (text === null || !(isScript(file) || text.startsWith('#!'))) return false;
  // Package managers put small scripts on the PATH that start the real Codex and name its package.
  return !/thread\/start|@openai\/codex/.test(text);
}

function isScript(file: string): boolean {
  return isScriptEntry(file.toLowerCase());
}

const largestScript = 128 * 1024;

/** Null for a program that is no text. */
async function readScript(file: string): Promise<string | null> {
  try {
    const stats = await stat(file);
    if (!stats.isFile() || stats.size > largestScript) return null;
    const text = await readFile(file, 'utf8');
    return text.includes('\0') ? null : text;
  } catch {
    return null; // starting it will tell what is wrong
  }
}
