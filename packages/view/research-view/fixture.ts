import { Derived } from '#base/derived';
import { failure } from '#base/failure';
import type { Point, QuoteState } from '#view/board';
import { outlineOf } from '#view/outline';
import type { CiteLocator, ProjectedRecord } from '#view/projected-record';
import { type Entity, type Outline, YarexGraph } from '#view/research-graph';
import type { ResearchSource } from '#view/research-source';
import { ResearchView } from '#view/research-view';
import { rootOf, splitHandle, versionHandle } from '#view/version-handle';
import type { JsonObject, Reference } from '#yarex4/types';

/** Ids by a number, so that records stand in the order of theirs. */
export function idOf(number: number): string {
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
}

/** The SHA-256 of a file, by a number. */
export function hashOf(number: number): string {
  return String(number).padStart(64, '0');
}

interface Content {
  readonly body?: object;
  /** Whom it cites: in which role, which version or record, and where. */
  readonly cites?: readonly (readonly [as: string, record: string, locator?: CiteLocator])[];
  /** The files that it cites, by the keys that its body has for them. */
  readonly files?: { readonly [key: string]: readonly [hash: string, mediaType?: string] };
  /** What its outline tells beside what it cites. */
  readonly outline?: Partial<Outline>;
  readonly author?: 'human' | 'agent';
  /** When it was committed; by default a minute after the last. */
  readonly time?: string;
  readonly createdAt?: string;
}

/** A research in memory. Every change is a commit of its own, which the view shows at once. */
export class MemoryResearch implements ResearchSource {
  readonly derived = new Derived();
  readonly view = new ResearchView(this, this.derived);
  graph = new YarexGraph({ outlines: new Map(), entities: new Map(), derived: this.derived });
  /** The text of the files that are here, by SHA-256; null where there is none. */
  readonly files = new Map<string, string | null>();
  readonly placements = new Map<string, Point>();
  readonly #records = new Map<string, ProjectedRecord>();
  readonly #outlines = new Map<string, Outline>();
  readonly #entities = new Map<string, Entity>();
  #commits = 0;

  /** Commits a new version of a record, and tells its handle. */
  put(number: number, type: string, content: Content = {}): string {
    const id = idOf(number);
    const record = this.#project({ id, type, ...content });
    const version = versionHandle(id, `git:sha1:${String(this.#commits).padStart(40, '0')}`);
    const outline = { ...outlineOf(record), ...content.outline };
    for (const name of [version, id]) {
      this.#records.set(name, record);
      this.#outlines.set(name, outline);
    }
    const versions = [...(this.#entities.get(id)?.versions ?? []), version];
    const current = [version];
    this.#change({ id, type: storedType(type), versions, current, heads: current, removed: false });
    return version;
  }

  remove(number: number): void {
    const id = idOf(number);
    const entity = this.#entities.get(id) as Entity;
    this.#records.set(id, this.#project({ id, type: 'removal' }));
    this.#outlines.set(id, { type: 'removal', cites: [], bases: [] });
    this.#change({ ...entity, current: [], heads: [id], removed: true });
  }

  /** Changes the file in the working tree only. */
  write(number: number, body: object): void {
    const id = idOf(number);
    const record = this.record(id);
    this.#records.set(id, { ...record, body: { ...record.body, ...body } });
    this.derived.change([id]);
  }

  record(id: string): ProjectedRecord {
    this.derived.use(rootOf(id));
    const record = this.#records.get(id);
    if (record) return record;
    throw failure('U_HISTORY', `对象不存在：${id}`);
  }

  placement(id: string): Point | undefined {
    this.derived.use(id);
    return this.placements.get(id);
  }

  isLocal(hash: string): boolean {
    this.derived.use(`file:${hash}`);
    return this.files.has(hash);
  }

  text(hash: string): string | null {
    this.derived.use(`file:${hash}`);
    return this.files.get(hash) ?? null;
  }

  checkQuote(hash: string, quote: string): QuoteState {
    const text = this.text(hash);
    if (text === null) return 'unchecked';
    return text.includes(quote) ? 'verified' : 'missing';
  }

  #project({ id, type, ...content }: Content & { id: string; type: string }): ProjectedRecord {
    const time = new Date(Date.UTC(2026, 0, 1, 0, ++this.#commits)).toISOString();
    const { body = {}, cites = [], files = {}, author = 'human', createdAt } = content;
    const refs = [
      ...cites.map(([rel, record], index) => referTo(record, { key: `ref-${index + 1}`, rel })),
      ...Object.entries(files).map(([key, file]) => referToFile(key, file)),
    ];
    const format = 'yarex.record/4.1';
    return {
      type,
      author: { kind: author, name: author },
      time: content.time ?? time,
      body: body as JsonObject,
      cites: cites.map(([as, record, locator]) => ({ record, as, ...(locator && { locator }) })),
      native: { format, id, type: storedType(type), refs, body: body as JsonObject, createdAt },
    };
  }

  #change(entity: Entity): void {
    this.#entities.set(entity.id, entity);
    const before = this.graph;
    const [outlines, entities] = [new Map(this.#outlines), new Map(this.#entities)];
    this.graph = new YarexGraph({ outlines, entities, derived: this.derived });
    this.derived.change(YarexGraph.changes([entity.id], [before, this.graph]));
  }
}

function storedType(type: string): string {
  return type.startsWith('execution') ? 'execution' : type;
}

function referTo(record: string, reference: { key: string; rel: string }): Reference {
  const { id, revision } = splitHandle(record);
  const target = { kind: 'record', id } as const;
  return { ...reference, target: revision ? { ...target, repository: idOf(0), revision } : target };
}

function referToFile(key: string, [hash, mediaType]: readonly [string, string?]): Reference {
  const target = { kind: 'file', digest: `sha256:${hash}`, size: 1, mediaType } as const;
  return { key, rel: 'file', target };
}
