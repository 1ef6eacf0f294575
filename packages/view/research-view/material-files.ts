import type { ProjectedMaterial, ProjectedRecord } from '#view/projected-record';
import type { ViewRoom } from './view-room.ts';

export type Material = ProjectedRecord<'material', ProjectedMaterial>;

export interface MaterialFile {
  /** Within a directory; a material of a single file has none. */
  readonly path?: string;
  readonly hash: string;
  readonly mediaType?: string;
}

export function filesOf({ body, native }: Material): readonly MaterialFile[] {
  const targets = new Map(native?.refs.map(({ key, target }) => [key, target]));
  const entries = body.directory?.entries ?? [{ path: undefined, file: body.content ?? '' }];
  return entries.flatMap(({ path, file }) => {
    const target = targets.get(file);
    if (target?.kind !== 'file') return [];
    const { digest, mediaType } = target;
    return { path, hash: digest.slice('sha256:'.length), mediaType };
  });
}

/** The text of a material for agents and for the search, or what is known of it without one. */
export function materialText({ source }: ViewRoom, body: ProjectedMaterial): string {
  const { name, origin, object, byteSize } = body;
  if (!object) return `材料：${name}。还没有原件，只有标识：${origin}。`;
  if (!source.isLocal(object)) {
    return `材料：${name}，${byteSize} 字节。字节不在本机${origin && `，来源：${origin}`}。`;
  }
  return (
    source.text(object) ??
    `原始文件：${name}\n文件大小：${byteSize} 字节\nAgent 可以直接读取本机留存的文件。`
  );
}
