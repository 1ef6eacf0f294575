import { sha256 } from '#system/digest';

/** The ids of records that have no document of their own: always the same for the same thing. */

export function turnRecordId(turn: string): string {
  return sha256(`turn:${turn}`);
}

export function titleRecordId(conversation: string): string {
  return sha256(`title:${conversation}`);
}

export function paperWorkRecordId(
  conversation: string,
  { taskId, sequence }: { readonly taskId: unknown; readonly sequence: unknown },
): string {
  return sha256(`paperwork:${conversation}:${taskId}:${sequence}`);
}
