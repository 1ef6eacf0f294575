/*
 * Answers the lookups of the views from the current snapshot, from outside versions and from file
 * facts. It keeps no data itself and asks the state anew on each call, so a refresh takes effect
 * at once. Records and placements are noted in `Derived` under their id, the key under which
 * changes are announced later.
 */
import type { Derived } from '#base/derived';
import { failure } from '#base/failure';
import type { FileFacts } from '#research/files/file-facts';
import type { Point, QuoteState } from '#view/board';
import type { ProjectedRecord } from '#view/projected-record';
import type { YarexGraph } from '#view/research-graph';
import type { ResearchSource } from '#view/research-source';
import { splitHandle } from '#view/version-handle';
import type { OutsideVersions } from './outside-versions.ts';
import type { ResearchState } from './state.ts';

interface Sources {
  readonly state: ResearchState;
  readonly outside: OutsideVersions;
  readonly files: FileFacts;
  readonly derived: Derived;
}

/** What the views are computed from, as the last refresh found it. */
export class ResearchReader implements ResearchSource {
  readonly #sources: Sources;

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  get graph(): YarexGraph {
    return this.#sources.state.snapshot.graph;
  }

  record(id: string): ProjectedRecord {
    const { state, outside, derived } = this.#sources;
    const { id: root, revision } = splitHandle(id);
    // Noted before the lookup, so that a miss is computed again too once the record appears. The
    // root id stands for all versions of the record.
    derived.use(root);
    const version = state.snapshot.records.get(root)?.shown.get(id);
    if (version) return version.record;
    // A plain id can only come from the snapshot; only a handle with a revision may lie outside
    // the branch.
    if (!revision) throw failure('E_INPUT', `对象不存在：${id}`);
    return outside.get(id);
  }

  placement(id: string): Point | undefined {
    this.#sources.derived.use(id);
    return this.#sources.state.snapshot.placements.get(id);
  }

  isLocal(hash: string): boolean {
    return this.#sources.files.isLocal(hash);
  }

  text(hash: string): string | null {
    return this.#sources.files.text(hash);
  }

  checkQuote(hash: string, quote: string): QuoteState {
    return this.#sources.files.checkQuote(hash, quote);
  }
}
