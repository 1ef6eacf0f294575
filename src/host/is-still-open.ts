import type { ProjectSpace } from './services.ts';
import type { Studio } from './studio.ts';

/** Whether no other project was opened since a request began; a page names its own by `directory`. */
export function isStillOpen(
  studio: Studio,
  { space, directory }: { space: ProjectSpace; directory: unknown },
): boolean {
  const isOpen = !studio.projects.isSwitching && studio.space === space;
  return isOpen && space.directory === directory;
}
