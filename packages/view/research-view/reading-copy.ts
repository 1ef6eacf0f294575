import { cutText } from '#base/cut-text';
import { extractPaperAbstract } from '#rules/papers/paper-abstract';
import type { ReadingCopyView } from '#view/board';
import { rootOf, versionHandle } from '#view/version-handle';
import { type Material, materialText } from './material-files.ts';
import { currentCiters, findOf, type ViewRoom } from './view-room.ts';

/** The text that was made of a paper or of a document; of several the newest counts. */
export interface ReadingCopy {
  readonly material: Material;
  readonly view: ReadingCopyView;
}

/** Of the material with this id. */
export function readingCopy(room: ViewRoom, id: string): ReadingCopy | null {
  return room.keep(`reading-copy:${id}`, () => {
    const [material] = findCopies(room, id);
    if (!material) return null;
    const { name, object = '', byteSize = 0, derivation } = material.body;
    const copy = { id: material.native?.id ?? '', name, sha256: object, byteSize };
    return { material, view: { ...copy, ...derivation } };
  });
}

/** Whether pages show a version of a material as a paper. */
export function isPaper(room: ViewRoom, version: string): boolean {
  const { mediaType } = findOf(room, version, 'material')?.body ?? {};
  return mediaType === 'application/pdf' || readingCopy(room, rootOf(version)) !== null;
}

/** The copy that was made of this very file. */
export function findCopyOf(
  room: ViewRoom,
  id: string,
  { hash }: { hash: string },
): Material | undefined {
  return findCopies(room, id).find(({ native }) => {
    const original = native?.refs.find(({ rel }) => rel === 'derived-from')?.target;
    if (original?.kind !== 'record' || !original.revision) return false;
    const version = versionHandle(original.id, original.revision);
    return findOf(room, version, 'material')?.body.object === hash;
  });
}

function findCopies(room: ViewRoom, id: string): readonly Material[] {
  const { graph } = room.source;
  return currentCiters(room, id, { type: 'material', as: 'derived-from' })
    .filter((version) => graph.outline(version)?.derived)
    .flatMap((version) => findOf(room, version, 'material') ?? [])
    .sort((a, b) => (ageOf(a) < ageOf(b) ? 1 : -1));
}

/** Two copies may have been committed within the same second. */
function ageOf({ time, native }: Material): string {
  return `${time} ${native?.createdAt ?? ''}`;
}

/** What the board shows of a copy: agents read the whole text from its file. */
export function summarizeCopy(room: ViewRoom, { material, view }: ReadingCopy) {
  const text = materialText(room, material.body);
  const [firstPage = ''] = text.replace(/^<!-- page 1 -->/, '').split('<!-- page 2 -->', 1);
  const lines = firstPage.split('\n').map((line) => line.trim());
  const beginning = cutText(lines.filter(Boolean).slice(0, 3).join(' '), 240);
  const { name, pages, issues = [] } = view;
  const size = pages ? `${pages} 页，` : '';
  const doubts = issues.length > 0 ? `，${issues.length} 处问题待核对` : '';
  const facts = `${size}阅读副本 ${name}${doubts}。`;
  return {
    content: [beginning, facts].filter(Boolean).join('\n\n'),
    abstract: extractPaperAbstract(text),
  };
}
