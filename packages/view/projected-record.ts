import type {
  AssessmentBody,
  CardBody,
  CardRole,
  ExecutionBody,
  JsonObject,
  Locator,
  MaterialBody,
  ObservationBody,
  RelationBody,
  Revision,
  TaskBody,
  YarexRecord,
} from '#yarex4/types';

/** Who made a version, in the words of the pages and the conversations. */
export interface Author {
  readonly kind: 'human' | 'agent';
  readonly name: string;
  readonly identifier?: string;
  readonly model?: string;
  /** On whose behalf an agent acted. */
  readonly for?: string;
  /** Groups the commits of one request or one agent turn. */
  readonly activity?: string;
}

/** Where in the cited thing; `lines` as text (`12-30`), members of extensions lifted to the top. */
export interface CiteLocator extends Omit<Locator, 'lines'> {
  readonly lines?: unknown;
  readonly [member: string]: unknown;
}

/** A reference as readers see it: a record by version handle or id, or a file by its SHA-256. */
export interface Cite {
  readonly record?: string;
  readonly object?: string;
  readonly as: string;
  readonly locator?: CiteLocator;
}

/** One version of a record in the shape that pages, agents and the other services read. */
export interface ProjectedRecord<Type extends string = string, Body = JsonObject> {
  readonly type: Type;
  readonly author: Author;
  /** When its version was committed. */
  readonly time: string;
  readonly body: Body;
  readonly cites: readonly Cite[];
  /** The stored record; a removal has none. */
  readonly native?: YarexRecord;
  readonly revision?: Revision | null;
}

export interface NextStep {
  readonly kind: CardRole;
  readonly title: string;
}

export interface ProjectedCard extends Omit<CardBody, 'next'> {
  readonly parent?: string;
  readonly category?: string;
  readonly readingIndex?: unknown;
  readonly chart?: unknown;
  readonly next?: readonly NextStep[];
  readonly ranElsewhere?: true;
}

export interface ProjectedMaterial extends Omit<MaterialBody, 'origin'> {
  readonly name: string;
  /** An address or a description; empty when there is none. */
  readonly origin: string;
  /** The SHA-256 of its file. */
  readonly object?: string;
  readonly byteSize?: number;
  readonly mediaType?: string;
}

export interface ProjectedRelation extends Omit<RelationBody, 'kind'> {
  readonly type: string;
  readonly meaning: string;
}

/** With whatever the experiment service keeps in the extension `sylvent.runtime`. */
export interface ProjectedTask extends Omit<TaskBody, 'criteria'> {
  readonly criteria: string;
  readonly fromSource?: boolean;
  readonly [member: string]: unknown;
}

/** With whatever the experiment service keeps in the extension `sylvent.result`. */
export interface ProjectedExecution extends Omit<ExecutionBody, 'outputs' | 'executor'> {
  /** Its own id, and the version handle of the task that it ran. */
  readonly start: string;
  readonly task: string;
  readonly status: ExecutionBody['state'];
  readonly executor: ExecutionBody['executor'] & { readonly id?: string };
  readonly outputs: readonly {
    readonly path: string;
    readonly object: string;
    readonly byteSize: number;
  }[];
  readonly log?: string;
  readonly runEvents?: string;
  readonly computeLog?: string;
  readonly resourcesLog?: string;
  readonly [member: string]: unknown;
}

export interface ProjectedSummary {
  readonly content: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly chips?: readonly JsonObject[];
}

export interface ProjectedBodyOf {
  card: ProjectedCard;
  material: ProjectedMaterial;
  relation: ProjectedRelation;
  task: ProjectedTask;
  'execution-start': ProjectedExecution;
  'execution-end': ProjectedExecution;
  observation: ObservationBody;
  assessment: AssessmentBody;
  'sylvent.summary': ProjectedSummary;
}

/** Narrows a projected record to its type, and so to the body that belongs to it. */
export function isProjected<Type extends keyof ProjectedBodyOf>(
  record: ProjectedRecord<string, unknown>,
  type: Type,
): record is ProjectedRecord<Type, ProjectedBodyOf[Type]> {
  return record.type === type;
}
