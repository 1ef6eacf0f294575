/*
 * Writes one record as one commit and returns the handle of the version that came out of it.
 * Whether `previous` is given decides between adding the record and replacing it, and with that
 * how its authors are put together. It needs to run within `mutate`, as `commit` does.
 */
import type { ResearchRoom, SavedRecord, SaveOptions } from '#research/research-room';
import { versionHandle } from '#view/version-handle';
import type { RepositoryChanges } from '#yarex4/repository';
import type { Attribution, Canvas, YarexRecord } from '#yarex4/types';
import { activityMessage } from './activity-message.ts';
import { attribution } from './authors.ts';
import { addToCanvas } from './canvas-member.ts';
import { stripUndefined } from './documents.ts';

/** One record, new or revised, as one commit with its author. */
export async function saveRecord(
  room: Pick<ResearchRoom, 'canvas' | 'commit' | 'human'>,
  record: YarexRecord,
  { author = room.human(), previous }: SaveOptions = {},
): Promise<SavedRecord> {
  const actor = attribution(author);
  const changes = previous
    ? revise(record, { actor, previous })
    : create(record, { actor, canvas: room.canvas });
  const { id, type, body } = record;
  // A record without a title is named by its type.
  const message = `研究：${previous ? '修订' : '新增'}${body.title || type}`;
  const revision = await room.commit(changes, { message: activityMessage(message, author) });
  return { id, record: versionHandle(id, revision), revision };
}

function create(
  record: YarexRecord,
  { actor, canvas }: { actor: Attribution; canvas: Canvas | null },
): RepositoryChanges {
  // Attribution and creation time that the record already carries are kept; the defaults only fill
  // gaps.
  const { attribution = [actor], createdAt = new Date().toISOString() } = record;
  // Goes into the same commit as the record; without a canvas, or when `addToCanvas` gives
  // nothing, only the record is written.
  const shown = canvas && addToCanvas(canvas, record);
  return {
    records: [{ ...record, attribution, createdAt }],
    ...(shown && { canvases: [shown] }),
  };
}

/** The authors stay; of all who revised it, only the last is named. */
function revise(
  record: YarexRecord,
  { actor, previous }: { actor: Attribution; previous: YarexRecord },
): RepositoryChanges {
  // Authors A and recorder B, revised by C, become A and recorder C. They are read from
  // `previous`, so attribution on the revised record itself is ignored.
  const authors = (previous.attribution ?? []).filter(({ role }) => role !== 'recorder');
  const attribution = [...authors, { ...actor, role: 'recorder' }];
  return { replace: [stripUndefined({ ...record, attribution })] };
}
