/*
 * Turns the sources of a stored card into an assessment that supports it, then saves the card as
 * proven on the strength of that assessment. The order matters: the card's status cites the
 * assessment, which needs to be saved before it can be referred to.
 */
import { newRecord } from '#research/records/new-record';
import { referToVersion } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import type { Author } from '#view/projected-record';
import { type Card, findProof, withStatus } from './status.ts';

/** Records that the sources of a hypothesis prove it, then rests its status on that. */
export async function prove(
  room: Pick<ResearchRoom, 'native' | 'nativeTarget' | 'saveRecord'>,
  id: string,
  author?: Author,
): Promise<void> {
  const card = (await room.native(id)) as Card;
  // Throws before anything is saved if no source has a locator. Targets and locators are carried
  // over; the keys become `proof-1`, `proof-2` and so on, which `evidence` lists below.
  const proof = findProof(card).map((source, index) => ({
    ...source,
    key: `proof-${index + 1}`,
    rel: 'proof',
  }));
  const subject = await referToVersion(room, { id, key: 'subject', rel: 'subject' });
  const assessment = newRecord('assessment', {
    refs: [subject, ...proof],
    body: {
      subject: subject.key,
      method: 'proof',
      conclusion: 'supports',
      reasoning: '采信所引来源给出的证明；不表示本研究已独立核验全部证明。',
      evidence: proof.map(({ key }) => key),
    },
  });
  const { record } = await room.saveRecord(assessment, { author });
  const cited = { id: record, key: 'accepted-proof', rel: 'assessment' };
  const basis = await referToVersion(room, cited);
  // `withStatus` also drops the references to earlier assessments, so the status rests on the new
  // one alone.
  const proven = withStatus(card, { status: 'proven', basis });
  await room.saveRecord(proven, { author, previous: card });
}
