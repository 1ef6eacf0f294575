/*
 * Fetches cited record versions that the snapshot lacks, straight from the commit they name. `get`
 * answers synchronously from a `Fetched` store, which calls `#read` for a handle. What was read is
 * projected like any other version, added to the graph through the state, and announced to
 * `Derived`, so that whatever used the record is computed anew.
 */
import type { Derived } from '#base/derived';
import { codeOf, failure } from '#base/failure';
import { Fetched } from '#base/fetched';
import { outlineOf } from '#view/outline';
import type { ProjectedRecord } from '#view/projected-record';
import { splitHandle } from '#view/version-handle';
import { recordPath } from '#yarex4/format';
import type { YarexRepository } from '#yarex4/repository';
import type { Revision, YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import type { Projector } from './projector.ts';
import type { Revisions } from './revisions.ts';
import type { ResearchState } from './state.ts';

interface Sources {
  readonly core: YarexRepository;
  readonly state: ResearchState;
  readonly revisions: Revisions;
  readonly projector: Projector;
  readonly derived: Derived;
}

/** Versions that somebody cites, but that no commit of this branch leads to. */
export class OutsideVersions {
  readonly #sources: Sources;
  /**
   * An error is kept as a value, so that `get` can throw it to whoever asks for the handle.
   */
  readonly #records = new Fetched((handle) => this.#read(handle).catch((error: Error) => error), {
    limit: 8,
  });

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  /** Fails with `U_HISTORY` when this repository does not have it. */
  get(handle: string): ProjectedRecord {
    const record = this.#records.get(handle);
    if (record instanceof Error) throw record;
    return record;
  }

  async #read(handle: string): Promise<ProjectedRecord> {
    const { state, revisions, projector, derived } = this.#sources;
    // The cast relies on the caller: `ResearchReader` turns away ids without a revision before it
    // asks here.
    const { id, revision } = splitHandle(handle) as { id: string; revision: Revision };
    const stored = await this.#readStored(id, revision);
    // Called for its effect: it puts the time into the shared map, where `project` looks it up on
    // the next line.
    await revisions.timeOf(revision, state.snapshot.head);
    const record = projector.project(stored, revision);
    // The graph has to hold the outline before the change is announced, or a new computation could
    // miss it.
    state.addOutside(handle, outlineOf(record));
    derived.change([id]);
    return record;
  }

  async #readStored(id: string, revision: Revision): Promise<YarexRecord> {
    const { core, state } = this.#sources;
    try {
      const { record } = await core.fixedRecord(revision, id);
      if (record) return validateFormat(record);
      throw failure('U_HISTORY', `该提交没有文件：${recordPath(id)}`);
    } catch (error) {
      // A fork may have come without the history of its original.
      const { manifest, records } = state.snapshot.context;
      // In a fork the record as it lies in the working tree stands in, shown under the cited
      // revision. This also covers the failure thrown above for a commit without the file; other
      // error codes pass through.
      const current = manifest.forkedFrom && records.get(id);
      if (current && codeOf(error) === 'U_HISTORY') return current;
      throw error;
    }
  }
}
