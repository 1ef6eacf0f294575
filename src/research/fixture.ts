import { Project } from '#yarex4/repository/fixture';
import { type OpenOptions, YarexResearch } from './yarex-research.ts';

/** A project folder whose research can be opened as the host opens it. */
export class ResearchProject extends Project {
  openResearch(options?: OpenOptions): Promise<YarexResearch> {
    return YarexResearch.open(this.directory, { environment: this.environment, ...options });
  }
}
