import { realpath, stat } from 'node:fs/promises';

export interface Place {
  readonly path: string;
  /** Where a link leads. */
  readonly target: string;
  readonly kind: 'folder' | 'file' | 'missing';
}

export function findPlaces(paths: readonly string[]): Promise<Place[]> {
  return Promise.all(paths.map(findPlace));
}

async function findPlace(path: string): Promise<Place> {
  try {
    const target = await realpath(path);
    return { path, target, kind: (await stat(target)).isDirectory() ? 'folder' : 'file' };
  } catch {
    return { path, target: path, kind: 'missing' }; // or out of reach, for the agent as well
  }
}
