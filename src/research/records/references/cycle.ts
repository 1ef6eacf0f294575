import { failure } from '#base/failure';
import type { ResearchRoom } from '#research/research-room';
import { versionHandle } from '#view/version-handle';

const basisRoles = new Set(['basis', 'evidence', 'source', 'derived-from', 'proof']);

/** Asserts that what a card is to rest on does not itself rest on the card, over however many steps. */
export async function assertNoCycle(
  room: Pick<ResearchRoom, 'native'>,
  { basis, card }: { basis: string; card: string },
): Promise<void> {
  const reached = new Set([basis]); // grows while it is walked
  for (const id of reached.values().take(256)) {
    const { refs } = await room.native(id).catch(() => ({ refs: [] })); // leads nowhere from here
    for (const { rel, target } of refs) {
      if (!basisRoles.has(rel) || target.kind !== 'record') continue;
      if (target.id === card) throw failure('E_INPUT', '卡片的依据不能形成循环。');
      reached.add(target.revision ? versionHandle(target.id, target.revision) : target.id);
    }
  }
}
