/*
 * Turns evidence about a card into a saved assessment and, if a status is asked for, hands it on
 * to the card. Evidence is cited first, because the criteria are chosen by the runs behind it; the
 * references of both are then joined and the links in the reasoning are fitted to them. The status
 * follows in a second mutation, which names the finished assessment as its basis, so a failure
 * there leaves the assessment in place.
 */
import { failure } from '#base/failure';
import { normalizeLinks } from '#research/records/links';
import { newRecord } from '#research/records/new-record';
import type { ResearchRoom } from '#research/research-room';
import type { AssessmentView, BoardNode } from '#view/board';
import type { Author } from '#view/projected-record';
import { rootOf } from '#view/version-handle';
import { neededConclusion } from '#yarex4/card-statuses';
import type { AssessmentBody, CardStatus } from '#yarex4/types';
import { applyCriteria } from './assessments/criteria.ts';
import { citeEvidence, type EvidenceInput } from './assessments/evidence.ts';
import { echoesOwnSource } from './assessments/own-sources.ts';
import { updateCard } from './cards.ts';

export { echoesOwnSource };

type AssessmentRoom = Parameters<typeof updateCard>[0] & Pick<ResearchRoom, 'mutate'>;

export interface AssessmentInput
  extends EvidenceInput,
    Pick<AssessmentBody, 'conclusion' | 'reasoning' | 'limitations'> {
  /** With a version handle that very version is judged. */
  readonly cardId: string;
  /** The experiment whose criteria apply. */
  readonly experimentId?: string;
  /** What the card is called from now on. */
  readonly status?: CardStatus;
}

/**
 * `node` and `unchanged` exclude each other: one of them is set when a status was asked for, and
 * neither when it was not.
 */
export interface Assessed {
  readonly assessment: AssessmentView;
  /** The card as it was named in the input. */
  readonly card: string;
  /** The card with its new status. */
  readonly node?: BoardNode;
  /** Why the card has no new status. */
  readonly unchanged?: string;
}

/** Records what evidence says about a card, and then, in a commit of its own, sets the card's status. */
export async function assess(
  room: AssessmentRoom,
  input: AssessmentInput,
  author?: Author,
): Promise<Assessed> {
  const { cardId: card, conclusion, status } = input;
  // This comes before any mutation, so a contradictory request leaves no assessment behind.
  if (status && neededConclusion[status] !== conclusion) {
    throw failure('E_INPUT', '状态与评估结论不符。');
  }
  const { assessment, isEcho } = await room.mutate(() => saveAssessment(room, input, author));
  if (!status) return { assessment, card };
  if (isEcho) return { assessment, card, unchanged };
  const change = { patch: { status, basis: assessment.id }, author };
  // A version handle selects what is judged, but the status belongs to the card itself, hence its
  // root.
  const node = await room.mutate(() => updateCard(room, rootOf(card), change));
  return { assessment, card, node };
}

async function saveAssessment(
  room: AssessmentRoom,
  { method = 'empirical', ...input }: AssessmentInput,
  author?: Author,
): Promise<{ assessment: AssessmentView; isEcho: boolean }> {
  const { cardId, status, conclusion, reasoning, limitations, observationIds = [] } = input;
  const isEmpirical = method === 'empirical';
  // Criteria apply to observations only; for a proof or an argument the experiment is dropped, and
  // `applyCriteria` then returns just the subject.
  const experimentId = isEmpirical ? input.experimentId : undefined;
  const evidence = await citeEvidence(room, { ...input, method });
  const { refs, criteria } = await applyCriteria(room, { cardId, experimentId, evidence });
  // `subject`, `evidence` and the tasks in `criteria` are keys of references, so `cited` must
  // contain each of them.
  const body = {
    subject: 'subject',
    method,
    conclusion,
    reasoning,
    evidence: evidence.map(({ key }) => key),
    ...(limitations && { limitations }),
    ...(criteria.length > 0 && { criteria }),
  };
  const cited = [...refs, ...evidence];
  const linked = await normalizeLinks(room, { body, refs: cited, field: 'reasoning' });
  // Without a status the answer would change nothing, so the sources are not looked up.
  const isEcho =
    Boolean(status) && isEmpirical && (await echoesOwnSource(room, { cardId, observationIds }));
  const record = newRecord('assessment', linked);
  const saved = await room.saveRecord(record, { author });
  const assessment = await room.read((view) => view.assessmentView(saved.record));
  return { assessment, isEcho };
}

const unchanged =
  '评估已保存，状态未改：所用观测都出自这张卡片自己的出处，只是转述来源，不是检验。' +
  '要改判，需要别的材料里的数据或本研究自己执行得到的观测。';
