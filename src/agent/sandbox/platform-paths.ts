import { posix, win32 } from 'node:path';

/** How paths work on the platform that an agent runs on. */
export function pathsOf(platform: NodeJS.Platform) {
  const paths = platform === 'win32' ? win32 : posix;
  return {
    ...paths,
    /** Absolute, each once; what is empty names nothing. */
    absolute: (found: readonly (string | null | undefined)[]): string[] => [
      ...new Set(found.flatMap((path) => (path ? [paths.resolve(path)] : []))),
    ],
    isWithin: (folder: string, path: string): boolean => {
      const way = paths.relative(folder, path);
      return !paths.isAbsolute(way) && way.split(paths.sep)[0] !== '..';
    },
  };
}
