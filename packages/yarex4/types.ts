/**
 * The documents of the research record, as they lie in the repository, and what is said about them.
 * Documents are deeply frozen once read: many readers share one copy.
 */

export type Json = null | boolean | number | string | readonly Json[] | JsonObject;
/**
 * `undefined` covers a member that is absent. One that is present with this value is refused by
 * `assertPlainJson`, since JSON would drop it.
 */
export type JsonObject = { readonly [member: string]: Json | undefined };

/** `git:sha1:` or `git:sha256:` and the full hash of a commit. */
export type Revision = string;

export interface Actor {
  readonly kind: 'human' | 'agent' | 'program';
  readonly name: string;
  /**
   * The `actor` schema requires it when `kind` is `agent`; the type alone does not show this.
   */
  readonly model?: string;
  readonly version?: string;
  readonly onBehalfOf?: string;
  readonly identifier?: string;
}

export interface Attribution extends Actor {
  /**
   * `author`, `recorder`, `executor`, `reviewer`, or a name with a namespace, such as `sylvent.x`.
   */
  readonly role: string;
}

/** A file by what it holds, wherever it lies. */
export interface FileIdentity {
  readonly kind: 'file';
  readonly digest: string;
  /**
   * An integer from 0, so an empty file is allowed.
   */
  readonly size: number;
}

export interface GitLocation {
  readonly kind: 'git';
  readonly revision: Revision;
  /**
   * Checked as `relativePath`, not as `workspacePath`: unlike `FileTarget.path`, it may lead into
   * the folders closed to workspace files.
   */
  readonly path: string;
  readonly url?: string;
}

export interface UrlLocation {
  readonly kind: 'url';
  /**
   * The schema ignores letter case in the scheme and refuses others, such as `javascript:`.
   */
  readonly url: string;
}

/** A location of a kind that an extension defines; its other members are the extension's. */
export interface ExtensionLocation {
  /**
   * The dot keeps these kinds apart from `git` and `url`, so comparing with either of those
   * narrows a `Location`. The full form of a namespace is left to the schema.
   */
  readonly kind: `${string}.${string}`;
}

export type Location = GitLocation | UrlLocation | ExtensionLocation;

export interface FileTarget extends FileIdentity {
  /** Where it lies in the workspace. */
  readonly path?: string;
  readonly mediaType?: string;
  readonly locations?: readonly Location[];
}

/**
 * Names a record without a commit, so what it leads to can change when the record does.
 */
export interface CurrentRecordTarget {
  readonly kind: 'record';
  readonly id: string;
  /**
   * Typed as `undefined` so that testing this member or `revision` narrows a `RecordTarget`. The
   * schema goes further and forbids both keys to be present.
   */
  readonly repository?: undefined;
  readonly revision?: undefined;
}

/** The record as one commit of one repository holds it. */
export interface FixedRecordTarget {
  readonly kind: 'record';
  readonly id: string;
  readonly repository: string;
  readonly revision: Revision;
}

/**
 * `kind` is `record` in both forms and cannot tell them apart; `repository` or `revision` can.
 */
export type RecordTarget = CurrentRecordTarget | FixedRecordTarget;
export type Target = RecordTarget | FileTarget;

/**
 * The schema demands at least one member, so `{}` is refused.
 */
export interface Locator {
  readonly page?: number;
  readonly section?: string;
  readonly figure?: string;
  readonly table?: string;
  readonly path?: string;
  readonly lines?: { readonly start: number; readonly end: number };
  /**
   * Both ends are numbers from 0 and may have fractions, while `lines` takes integers from 1.
   */
  readonly time?: { readonly start: number; readonly end: number };
  readonly quote?: string;
  /**
   * Member names must carry a namespace: `sylvent.parent` fits the schema, `parent` does not.
   */
  readonly extensions?: JsonObject;
}

export interface Reference {
  /**
   * Starts with a lower-case letter, goes on with lower-case letters, digits or hyphens, and has
   * at most 64 characters.
   */
  readonly key: string;
  /**
   * Decides which targets the schema accepts: `from` and `to` need a current record, `evidence` a
   * fixed one, `content` a file. `mention` and names with a namespace take any `Target`.
   */
  readonly rel: string;
  readonly target: Target;
  readonly locator?: Locator;
  readonly label?: string;
}

/**
 * Members beyond these do not make a manifest invalid, so code that rewrites one must carry them
 * over.
 */
export interface Manifest {
  readonly format: string;
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly defaultCanvas?: string;
  readonly repositories?: readonly { readonly id: string; readonly urls: readonly string[] }[];
  readonly forkedFrom?: {
    readonly repository: string;
    readonly revision: Revision;
    readonly urls?: readonly string[];
  };
  readonly extensions?: JsonObject;
}

/**
 * The defaults suit a record whose type is still open. `isType` fills both parameters together, so
 * that `type` and `body` agree; an extension's type, such as `sylvent.summary`, stays with
 * `JsonObject`.
 */
export interface YarexRecord<Type extends string = string, Body = JsonObject> {
  readonly format: string;
  readonly id: string;
  readonly type: Type;
  readonly refs: readonly Reference[];
  readonly body: Body;
  readonly attribution?: readonly Attribution[];
  readonly createdAt?: string;
  readonly extensions?: JsonObject;
}

export interface PathFile {
  readonly path: string;
  readonly file: string;
}

/**
 * `content` and `directory` exclude each other. A material can do without both, for instance when
 * its origin is a `user-statement` with a description.
 */
export interface MaterialBody {
  readonly title: string;
  readonly origin?: {
    readonly kind: string;
    readonly uri?: string;
    readonly description?: string;
    readonly speaker?: string;
    readonly reportedAt?: string;
  };
  readonly content?: string;
  readonly directory?: {
    readonly selection: string;
    readonly excluded?: readonly string[];
    readonly entries: readonly PathFile[];
  };
  readonly bibliography?: {
    readonly authors?: readonly string[];
    readonly title?: string;
    readonly venue?: string;
    readonly year?: number;
    readonly doi?: string;
  };
  readonly derivation?: {
    readonly inputs: readonly string[];
    readonly method: string;
    readonly tool?: string;
    readonly model?: string;
    readonly issues?: readonly string[];
  };
  readonly limitations?: string;
  readonly extensions?: JsonObject;
}

export type CardRole =
  'background' | 'question' | 'hypothesis' | 'experiment' | 'evidence' | 'judgment';

export type CardStatus =
  'untested' | 'supported' | 'weakened' | 'refuted' | 'inconclusive' | 'shelved' | 'proven';

export interface CardBody {
  readonly title: string;
  readonly content: string;
  readonly role?: CardRole;
  readonly scope?: string;
  /**
   * A card whose role is `question`, or that has no role, is refused when it carries a status.
   */
  readonly status?: CardStatus;
  /**
   * `untested` needs no basis, but `supported` is refused when this is absent or an empty list.
   */
  readonly statusBasis?: readonly string[];
  readonly importance?: number;
  /**
   * No tag may occur twice, even with others in between.
   */
  readonly tags?: readonly string[];
  readonly next?: readonly string[];
  readonly inferred?: boolean;
  /**
   * Cannot be true on a card with the role `hypothesis`.
   */
  readonly reportedExperiment?: boolean;
  readonly extensions?: JsonObject;
}

export interface RelationBody {
  readonly from: string;
  readonly to: string;
  readonly kind: string;
  /**
   * A kind with a namespace is refused when this is empty; the plain kind `supports` does without
   * it.
   */
  readonly meaning?: string;
  readonly extensions?: JsonObject;
}

/**
 * The four outcomes bear the same names as the values of `AssessmentBody.conclusion`, so a
 * conclusion can index a criterion. The result may be undefined, as each outcome is optional.
 */
export interface Criterion {
  readonly id: string;
  readonly subject: string;
  readonly supports?: string;
  readonly weakens?: string;
  readonly refutes?: string;
  readonly inconclusive?: string;
  readonly limitations?: string;
}

export interface TaskBody {
  readonly title: string;
  readonly brief: string;
  readonly purpose: 'explore' | 'test' | 'reproduce' | 'collect' | 'analyze';
  readonly inputs: readonly string[];
  readonly criteria?: readonly Criterion[];
  readonly expectedOutputs?: readonly string[];
  readonly stopConditions?: string;
  readonly environment?: JsonObject;
  readonly resources?: JsonObject;
  readonly extensions?: JsonObject;
}

export interface ExecutionBody {
  readonly task: string;
  readonly mode: 'formal' | 'trial';
  readonly capture: 'direct' | 'reported';
  readonly state: 'running' | 'completed' | 'failed' | 'cancelled' | 'timed-out' | 'interrupted';
  readonly inputs: readonly string[];
  readonly inputFiles?: readonly PathFile[];
  readonly outputs: readonly PathFile[];
  readonly executor: Actor;
  readonly startedAt?: string;
  /**
   * A direct execution passes without it while `running`, but not once `completed`.
   */
  readonly endedAt?: string;
  readonly logs?: readonly string[];
  readonly command?: readonly string[];
  readonly environment?: JsonObject;
  readonly resources?: JsonObject;
  readonly error?: string;
  readonly limitations?: string;
  readonly correctionNote?: string;
  readonly extensions?: JsonObject;
}

export interface ObservationBody {
  readonly basis: 'observed' | 'declared' | 'derived';
  readonly summary: string;
  readonly execution?: string;
  readonly outputs?: readonly string[];
  readonly sources?: readonly string[];
  readonly inputs?: readonly string[];
  readonly method?: string;
  readonly measurements?: readonly {
    readonly name: string;
    /**
     * A text, because a number would turn `1.50` into 1.5 and lose the stated precision. `1.` is
     * refused: digits must follow the point.
     */
    readonly value: string;
    readonly unit?: string;
    readonly uncertainty?: string;
    readonly conditions?: { readonly [name: string]: string };
  }[];
  readonly failure?: string;
  readonly limitations?: string;
  readonly preliminary?: boolean;
  readonly extensions?: JsonObject;
}

export interface AssessmentBody {
  readonly subject: string;
  readonly method: 'empirical' | 'proof' | 'argument';
  readonly conclusion: 'supports' | 'weakens' | 'refutes' | 'inconclusive';
  readonly reasoning: string;
  readonly evidence: readonly string[];
  /**
   * Must be absent when `method` is `argument`; even an empty list is refused.
   */
  readonly criteria?: readonly {
    readonly task: string;
    readonly ids: readonly string[];
    readonly observations: readonly string[];
    readonly timing: 'preplanned' | 'posthoc';
  }[];
  readonly limitations?: string;
  readonly extensions?: JsonObject;
}

/**
 * Ties each type name to its body. `StandardType` and `isType` are derived from it, so an entry
 * added here extends both.
 */
export interface BodyOf {
  material: MaterialBody;
  card: CardBody;
  relation: RelationBody;
  task: TaskBody;
  execution: ExecutionBody;
  observation: ObservationBody;
  assessment: AssessmentBody;
}

export type StandardType = keyof BodyOf;

/** Narrows a validated record to its type, and so to the body that belongs to it. */
export function isType<T extends StandardType>(
  record: { readonly type: string } | null | undefined,
  type: T,
): record is YarexRecord<T, BodyOf[T]> {
  // A missing record gives `undefined`, which equals no type, so the answer is false. The body is
  // not looked at: on a record that was not validated the narrowed type may be untrue.
  return record?.type === type;
}

export interface Canvas {
  readonly format: string;
  readonly id: string;
  readonly title: string;
  readonly objects: readonly {
    readonly id: string;
    /**
     * Goes together with `y`: one without the other is refused. Negative values and fractions are
     * allowed.
     */
    readonly x?: number;
    readonly y?: number;
    readonly width?: number;
    readonly height?: number;
    readonly zIndex?: number;
    readonly extensions?: JsonObject;
  }[];
  /**
   * Each id may be listed once only.
   */
  readonly relations?: readonly string[];
  readonly extensions?: JsonObject;
}

export interface ConversationMeta {
  readonly format: string;
  /**
   * Need not be a UUID: `start` is valid.
   */
  readonly id: string;
  readonly createdAt: string;
  readonly updatedAt?: string;
  readonly title?: string;
  readonly customTitle?: boolean;
  readonly autoTitle?: string;
  readonly autoTitleProvisional?: boolean;
  readonly cardId?: string;
  readonly pinned?: boolean;
  /**
   * Null is valid and occurs on a restored conversation, so test for a text, not for the presence
   * of the member.
   */
  readonly deletedAt?: string | null;
  readonly fork?: { readonly from: string; readonly beforeTime?: string };
  readonly imported?: JsonObject;
  readonly paperWorks?: readonly JsonObject[];
  readonly refs?: readonly Reference[];
  readonly attribution?: readonly Attribution[];
  readonly extensions?: JsonObject;
}

/** `request` and `response` carry further members, which belong to the conversation engine. */
export interface Turn {
  readonly format: string;
  readonly id: string;
  readonly conversation: string;
  readonly createdAt: string;
  readonly request: {
    readonly role: 'user' | 'host' | 'agent';
    readonly text: string;
    readonly author?: Actor;
    /**
     * Further members arrive as `unknown` and must be checked before use; the named ones keep
     * their types.
     */
    readonly [member: string]: unknown;
  };
  /**
   * Null and absent both mean that there is no answer to read. An answer that is present must have
   * its `status`, so `{}` is refused.
   */
  readonly response?: null | {
    readonly status: 'completed' | 'failed' | 'cancelled' | 'interrupted';
    readonly author?: Actor;
    readonly [member: string]: unknown;
  };
  readonly refs?: readonly Reference[];
  readonly extensions?: JsonObject;
}

/**
 * `format` is a plain `string` in all of these, so comparing it does not narrow the union.
 */
export type YarexDocument = Manifest | YarexRecord | Canvas | ConversationMeta | Turn;

export interface Issue {
  readonly code: string;
  readonly severity: 'error' | 'warning' | 'info';
  readonly message: string;
  readonly record?: string;
  readonly path?: string;
  readonly refKey?: string;
  readonly revision?: Revision;
  readonly digest?: string;
  readonly conversation?: string;
  readonly turn?: string;
}

export interface StoredConversation {
  /**
   * Can be null even when `turns` holds entries, so readers must cope with turns alone.
   */
  readonly meta: ConversationMeta | null;
  readonly turns: ReadonlyMap<string, Turn>;
}

/** Everything one commit or the working tree holds, parsed. */
export interface Context {
  readonly manifest: Manifest;
  /**
   * `ReadonlyMap` withholds `set` from typed code only; `Object.freeze` would not stop a map from
   * changing at run time.
   */
  readonly records: ReadonlyMap<string, YarexRecord>;
  readonly canvases: ReadonlyMap<string, Canvas>;
  readonly conversations: ReadonlyMap<string, StoredConversation>;
  readonly issues: readonly Issue[];
  /** Null for the working tree. */
  readonly revision: Revision | null;
  /** Of a working tree: its commit and the files that differ from it, with the digest of each. */
  readonly workStamp?: string;
}

/** One record of a cited commit, or why there is none. */
export interface FixedRecord {
  readonly manifestId: string;
  /**
   * The type does not tie this to `problem`, so test it for null itself before use.
   */
  readonly record: YarexRecord | null;
  readonly problem: Issue | null;
}

export type Dimension = 'format' | 'structure' | 'history' | 'content' | 'provenance' | 'signature';
/**
 * Code that looks only for `fail` would count `unknown` as passed.
 */
export type Verdict = 'pass' | 'fail' | 'unknown' | 'not-applicable';

export interface CheckReport {
  readonly format: 'yarex.check/4';
  readonly context:
    | { readonly kind: 'commit'; readonly revision: Revision }
    | { readonly kind: 'worktree' };
  /**
   * All six dimensions need a verdict: adding one stops code that builds a report from compiling
   * until it supplies it.
   */
  readonly dimensions: Readonly<Record<Dimension, Verdict>>;
  readonly issues: readonly Issue[];
  readonly counts: {
    readonly records: number;
    readonly canvases: number;
    readonly references: number;
  };
  /** Revisions of this repository that its fixed references rely on: they must be pinned. */
  readonly localDependencies: readonly Revision[];
}
