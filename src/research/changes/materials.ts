import { failure } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import type { BoardNode } from '#view/board';
import type { Author } from '#view/projected-record';
import { rootOf } from '#view/version-handle';
import {
  addReadingCopy,
  type ReadingOptions,
  type ReadingRoom,
} from './materials/reading-copies.ts';
import { type NewMaterial, saveMaterial } from './materials/save-material.ts';

export interface MaterialInput extends NewMaterial, ReadingOptions {}

/** The node of a material; `warning` says why there is no text of its paper or document. */
export type AddedMaterial = BoardNode & { readonly warning?: string };

/**
 * Brings evidence from outside into the research. Reading a paper takes long and happens outside the
 * queue; the node of a new reading copy is that of its original.
 */
export async function addMaterial(
  room: ReadingRoom & Pick<ResearchRoom, 'read'>,
  input: MaterialInput,
  author?: Author,
): Promise<AddedMaterial> {
  const { signal, derivedFrom } = input;
  if (signal?.aborted) throw signal.reason ?? failure('E_STOPPED', '论文解析已停止。');
  const saved = await room.mutate(() => saveMaterial(room, input, author));
  const outcome = derivedFrom ? {} : await addReadingCopy(room, saved, { ...input, author });
  const id = derivedFrom ? rootOf(derivedFrom) : saved.id;
  const node = await room.read((view) => view.node(id));
  return { ...(node as BoardNode), ...outcome };
}
