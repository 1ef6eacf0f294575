import type { YarexObjects } from '#research/files/file-index';
import { projectRecord } from '#research/records/projection';
import type { Author, ProjectedRecord } from '#view/projected-record';
import type { Revision, YarexRecord } from '#yarex4/types';

interface Sources {
  /** Whoever works at this computer. */
  readonly user: string;
  readonly human: () => Author;
  readonly commitTimes: ReadonlyMap<Revision, string>;
  readonly objects: Pick<YarexObjects, 'registerCited'>;
}

/** Shows the versions of records, and makes the files known that they cite. */
export class Projector {
  readonly #sources: Sources;

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  project(record: YarexRecord, revision: Revision | null): ProjectedRecord {
    this.#sources.objects.registerCited(record);
    return projectRecord(record, {
      revision,
      time: this.#timeOf(revision),
      user: this.#sources.user,
    });
  }

  /** What readers find in place of a removed record. */
  projectRemoval(revision: Revision): ProjectedRecord {
    const author = this.#sources.human();
    return { type: 'removal', author, time: this.#timeOf(revision), body: {}, cites: [], revision };
  }

  #timeOf(revision: Revision | null): string {
    return this.#sources.commitTimes.get(revision ?? '') ?? '';
  }
}
