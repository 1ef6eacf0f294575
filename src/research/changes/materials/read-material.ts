import { failure } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import { type FileTarget, isType, type MaterialBody, type YarexRecord } from '#yarex4/types';

export type Material = YarexRecord & YarexRecord<'material', MaterialBody>;

export async function readMaterial(
  room: Pick<ResearchRoom, 'native'>,
  id: string,
): Promise<Material> {
  const record = await room.native(id);
  if (isType(record, 'material')) return record;
  throw failure('E_INPUT', `这不是材料：${id}`);
}

/** The one file of a material; a folder, or one known by its origin only, has none. */
export function fileOf({ refs, body }: Material): FileTarget | undefined {
  const target = refs.find(({ key }) => key === body.content)?.target;
  return target?.kind === 'file' ? target : undefined;
}
