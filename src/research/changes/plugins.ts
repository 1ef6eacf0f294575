/*
 * Keeps the plugins of a project as one extension member of its manifest, read from the context
 * and written by a commit.
 */
import type { ResearchRoom } from '#research/research-room';
import type { Json } from '#yarex4/types';

/** A plugin that this project uses; the other members belong to the plugins. */
export interface EnabledPlugin {
  readonly name: string;
  readonly [member: string]: Json | undefined;
}

/**
 * Reading and writing share this key; changing it would hide the lists that are already stored.
 */
const extension = 'sylvent.plugins';

export function readPlugins({ context }: Pick<ResearchRoom, 'context'>): readonly EnabledPlugin[] {
  return (context.manifest.extensions?.[extension] ?? []) as readonly EnabledPlugin[];
}

export async function setPlugins(
  room: Pick<ResearchRoom, 'commit'>,
  plugins: readonly EnabledPlugin[],
): Promise<void> {
  // Nothing is merged in here, so callers pass the whole list, not just an added plugin.
  const manifest = { extensions: { [extension]: plugins } };
  await room.commit({ manifest }, { message: '调整本项目启用的插件' });
}
