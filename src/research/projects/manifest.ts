import { join } from 'node:path';
import { exists } from '#core/files';

/** The path of the manifest that makes a folder a research; null when there is none. */
export async function projectManifest(directory: string): Promise<string | null> {
  const file = join(directory, 'yarex/manifest.json');
  return (await exists(file)) ? file : null;
}

/** What nobody can look into holds no research for us: one such folder must not hide the others. */
export function holdsResearch(directory: string): Promise<boolean> {
  return projectManifest(directory).then(Boolean, () => false);
}
