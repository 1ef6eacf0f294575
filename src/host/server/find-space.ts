import type { ProjectSpace } from '#host/services';
import type { Studio } from '#host/studio';

/**
 * The services of the open project, for those who do without. None are there while another project
 * takes its place, when neither of the two could be opened, and once the host stops.
 */
export function findSpace({ projects }: Pick<Studio, 'projects'>): Partial<ProjectSpace> {
  if (projects.isSwitching) return {};
  try {
    return projects.space;
  } catch {
    return {}; // it only fails to say that nothing is open
  }
}
