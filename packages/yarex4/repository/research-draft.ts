/*
 * Works out in memory what a change set does to a research, and yields the new context together
 * with the documents to write and the paths to remove. One `Drafting` serves one call: its methods
 * apply the changes in a fixed order and gather results in shared maps, and `finish` packs them
 * up. What is written passes through one place that validates, copies and freezes it. A broken
 * rule throws, and as the context passed in is never altered, the half-made draft can simply be
 * dropped.
 */
import { failure } from '#base/failure';
import { canvasPath, conversationPath, isRecordFormat, recordPath, turnPath } from '#yarex4/format';
import { freezeDeep } from '#yarex4/freeze';
import { mergePatch } from '#yarex4/merge-patch';
import type {
  Canvas,
  Context,
  ConversationMeta,
  FileTarget,
  Issue,
  Manifest,
  Revision,
  Turn,
  YarexDocument,
  YarexRecord,
} from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { ConversationDraft } from './conversation-draft.ts';
import { inFileOrder } from './file-order.ts';
import { manifestPath } from './metadata-paths.ts';
import { assertContinues } from './record-rules.ts';
import { assertTranscript, withoutTranscript } from './transcript.ts';

/** Members to merge into what is there: `null` deletes one, a missing one stays. */
export type Patch = { readonly [member: string]: unknown };

/** A record whole when it is new, else what changes of it. */
export type RecordChange = YarexRecord | (Patch & { readonly id: string });

/**
 * Canvases come whole and are not merged; without a format they take the repository's.
 */
export type CanvasChange = Omit<Canvas, 'format'> & { readonly format?: string };

export interface ChangeSet {
  readonly manifest?: Patch;
  readonly records?: readonly RecordChange[];
  /** Records that there are, whole: a merge could not set a member to `null`. */
  readonly replace?: readonly YarexRecord[];
  /**
   * Ids of records, while `removed` in the resulting draft holds paths.
   */
  readonly remove?: readonly string[];
  readonly canvases?: readonly CanvasChange[];
  readonly conversations?: readonly ConversationMeta[];
  readonly turns?: readonly Turn[];
}

export interface DraftConditions {
  /** The revision that the caller has read; without it nothing that exists may change. */
  readonly expectedRevision?: Revision | null;
  /** Whether an earlier record bore this id. */
  readonly isUsed?: (id: string) => boolean;
  /** An upgrade of the format rewrites what is otherwise fixed. */
  readonly migrating?: boolean;
}

/** The research as a change set will leave it, and what has to be done to the files for that. */
export interface ResearchDraft {
  /**
   * Its revision is `null`, since no commit holds this state yet.
   */
  readonly context: Context;
  /** The documents to write, by path. */
  readonly documents: ReadonlyMap<string, YarexDocument>;
  readonly removed: readonly string[];
  /**
   * Ids that were put or replaced, in the order of the changes; removed ones are not among them.
   */
  readonly recordIds: readonly string[];
  /** The files that the documents cite. */
  readonly files: readonly FileTarget[];
}

/** Applies a change set to what was read. */
export function draftChanges(
  context: Context,
  changes: ChangeSet,
  conditions: DraftConditions = {},
): ResearchDraft {
  const draft = new Drafting(context, conditions);
  // Goes first because the formats of records and canvases follow the manifest: a change to its
  // version must already be in force when they are written.
  if (changes.manifest) draft.patchManifest(changes.manifest);
  for (const record of changes.records ?? []) draft.putRecord(record);
  for (const record of changes.replace ?? []) draft.replaceRecord(record);
  // Comes after the puts, so that a record both written and removed is found among the documents
  // and refused.
  for (const id of changes.remove ?? []) draft.removeRecord(id);
  for (const canvas of changes.canvases ?? []) draft.putCanvas(canvas);
  for (const meta of changes.conversations ?? []) draft.putConversation(meta);
  for (const turn of changes.turns ?? []) draft.putTurn(turn);
  return draft.finish();
}

class Drafting {
  readonly #conditions: DraftConditions;
  readonly #issues: readonly Issue[];
  #manifest: Manifest;
  readonly #records: Map<string, YarexRecord>;
  readonly #canvases: Map<string, Canvas>;
  readonly #conversations: ConversationDraft;
  /**
   * Also the memory of what this change set has touched: `#begin` and `removeRecord` look here for
   * duplicates.
   */
  readonly #documents = new Map<string, YarexDocument>();
  readonly #removed: string[] = [];
  readonly #recordIds: string[] = [];

  constructor(context: Context, conditions: DraftConditions) {
    this.#conditions = conditions;
    this.#issues = context.issues;
    this.#manifest = context.manifest;
    // A new map, so adding and deleting leaves the caller's context alone; the records themselves
    // are shared and not altered.
    this.#records = new Map(context.records);
    this.#canvases = new Map(context.canvases);
    this.#conversations = new ConversationDraft(context.conversations);
  }

  finish(): ResearchDraft {
    // Looks only at documents written by this change set, so files cited by untouched records are
    // not listed. Not every document has `refs`, and where it has, they may be missing.
    const references = [...this.#documents.values()].flatMap((document) =>
      'refs' in document ? (document.refs ?? []) : [],
    );
    return {
      context: {
        manifest: this.#manifest,
        records: inFileOrder(this.#records),
        canvases: inFileOrder(this.#canvases),
        conversations: this.#conversations.finish(),
        issues: this.#issues,
        revision: null,
      },
      documents: this.#documents,
      removed: this.#removed,
      recordIds: this.#recordIds,
      files: references.flatMap(({ target }) => (target.kind === 'file' ? target : [])),
    };
  }

  patchManifest(patch: Patch): void {
    this.#assertSeen('修改清单必须提供 expectedRevision。');
    const manifest = mergePatch(this.#manifest, patch) as Manifest;
    // Compared after the merge, so a patch that repeats the present id passes, while another id or
    // a `null` does not.
    if (manifest.id !== this.#manifest.id) {
      throw failure('E_REPOSITORY_ID', '普通修改不能替换仓库身份。');
    }
    this.#manifest = this.#write(manifestPath, manifest);
  }

  putRecord(change: RecordChange): void {
    const previous = this.#begin(change.id);
    // The spread comes last, so a format named in the change wins. One that names none is brought
    // to the repository's format, even when the earlier record had another.
    const whole = { format: this.#formatOf('record'), ...change };
    const record = previous
      ? this.#revise(previous, mergePatch(previous, whole) as YarexRecord)
      : this.#create(whole as YarexRecord);
    this.#records.set(change.id, record);
  }

  /**
   * Here the repository's format wins over the record's own, the reverse of `putRecord`.
   */
  replaceRecord(record: YarexRecord): void {
    const previous = this.#begin(record.id);
    if (!previous) throw failure('E_ID_MISMATCH', '待修改的对象不存在。');
    const format = this.#formatOf('record');
    this.#records.set(record.id, this.#revise(previous, { ...record, format }));
  }

  /** What the record was before; each changes only once. */
  #begin(id: string): YarexRecord | undefined {
    if (this.#documents.has(recordPath(id))) {
      throw failure('E_ID_MISMATCH', '一次操作不能重复修改同一对象。');
    }
    // Noted for new and existing records alike, before it is known which of the two this is.
    this.#recordIds.push(id);
    return this.#records.get(id);
  }

  #create(record: YarexRecord): YarexRecord {
    // The context holds only present records, so an id that was removed earlier looks new; the
    // condition tells them apart. Without `isUsed` no id is refused here.
    if (this.#conditions.isUsed?.(record.id)) {
      throw failure(
        'E_ID_MISMATCH',
        '该 ID 已用于历史对象，恢复请使用 restore，不能作为新对象复用。',
      );
    }
    return this.#write(recordPath(record.id), record);
  }

  /**
   * The checks after the write need the validated record, and their throw discards the draft along
   * with what was already stored. A migration skips the rules on continuity but not those on
   * format and type.
   */
  #revise(previous: YarexRecord, revised: YarexRecord): YarexRecord {
    this.#assertSeen('修改已有对象必须提供 expectedRevision。');
    if (!isRecordFormat(previous.format)) throw failure('U_FORMAT', '不能重写未知格式。');
    const record = this.#write(recordPath(previous.id), revised);
    if (record.type !== previous.type) throw failure('E_FIELD', '普通修改不能改变对象类型。');
    if (!this.#conditions.migrating) assertContinues(previous, record);
    return record;
  }

  removeRecord(id: string): void {
    this.#assertSeen('移除对象必须提供 expectedRevision。');
    const path = recordPath(id);
    // The order matters: `delete` both removes the record and tells whether it was there, so it
    // must run only once a duplicate is ruled out.
    if (this.#documents.has(path) || !this.#records.delete(id)) {
      throw failure('E_ID_MISMATCH', '待移除对象不存在或与更新重复。');
    }
    this.#removed.push(path);
  }

  putCanvas(change: CanvasChange): void {
    const path = canvasPath(change.id);
    // Only a canvas that exists needs a revision; a new one changes nothing that somebody could
    // have missed.
    if (this.#canvases.has(change.id)) this.#assertSeen('修改画布必须提供 expectedRevision。');
    const canvas = { format: this.#formatOf('canvas'), ...change };
    this.#canvases.set(change.id, this.#write(path, canvas));
  }

  putConversation(meta: ConversationMeta): void {
    const stored = this.#write(conversationPath(meta.id), meta);
    this.#conversations.open(meta.id).meta = stored;
  }

  /**
   * The two results differ on purpose: the document to write keeps the turn in full, while the
   * context holds it without its transcript.
   */
  putTurn(turn: Turn): void {
    assertTranscript(turn);
    const stored = this.#write(turnPath(turn.conversation, turn.id), turn);
    this.#conversations.open(turn.conversation).turns.set(turn.id, withoutTranscript(stored));
  }

  /**
   * The clone keeps the freeze away from the caller's objects. The frozen copy goes both into the
   * documents and back to the caller of this method, so the context shows exactly what was
   * validated.
   */
  #write<Document extends YarexDocument>(path: string, document: Document): Document {
    const stored = freezeDeep(structuredClone(validateFormat(document)));
    this.#documents.set(path, stored);
    return stored;
  }

  /**
   * Turns `yarex.repository/4.1` into `yarex.record/4.1` or `yarex.canvas/4.1`, so the version
   * always follows the manifest.
   */
  #formatOf(kind: 'record' | 'canvas'): string {
    return this.#manifest.format.replace('repository', kind);
  }

  /**
   * Both `null` and a missing revision count as not having read the research.
   */
  #assertSeen(message: string): void {
    if (!this.#conditions.expectedRevision) throw failure('E_CONCURRENT', message);
  }
}
