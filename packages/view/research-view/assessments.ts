import { byteOrder } from '#base/byte-order';
import type { AssessmentView } from '#view/board';
import { observation } from './observations.ts';
import { isRecordCite, refViews } from './references.ts';
import { currentCiters, findOf, readOf, type ViewRoom } from './view-room.ts';

export function assessmentView(room: ViewRoom, id: string): AssessmentView {
  return room.keep(`assessment:${id}`, () => {
    const record = readOf(room, id, 'assessment');
    const evidence = record.cites.filter(isRecordCite).filter(({ as }) => as === 'evidence');
    // An argument may rest on a run itself.
    const observations = evidence.filter((cite) => findOf(room, cite.record, 'observation'));
    return {
      id,
      ...record.body,
      evidence: observations.map((cite) => observation(room, cite.record)),
      refs: refViews(room, record.cites),
      recordedAt: record.time,
      author: record.author.kind,
    };
  });
}

/** What was found about a card, newest first; findings that contradict each other all count. */
export function assessmentsOf(room: ViewRoom, card: string): readonly AssessmentView[] {
  return currentCiters(room, card, { type: 'assessment', as: 'subject' })
    .map((version) => assessmentView(room, version))
    .sort((a, b) => byteOrder(b.recordedAt, a.recordedAt));
}

/** What was found with the help of an observation, and has to be judged anew without it. */
export function assessmentsCiting(
  room: ViewRoom,
  observation: string,
): readonly { assessmentId: string; cardId: string }[] {
  const { graph } = room.source;
  return currentCiters(room, observation, { type: 'assessment', as: 'evidence' }).map(
    (version) => ({
      assessmentId: graph.rootOf(version),
      cardId: graph.outline(version)?.subject ?? '',
    }),
  );
}
