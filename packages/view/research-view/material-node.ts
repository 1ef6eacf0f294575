/*
 * Builds the part of a board node that is particular to materials. The body decides the path: a
 * folder is shown as a list of its files, anything else as a single file, whose reading copy is
 * preferred to its own text. Both paths return the content along with details, which are then
 * split between the node and its `material` field. Whether the material is pending depends on who
 * cites it, and so on the rest of the research.
 */
import { mapFetched } from '#base/fetched';
import { filled } from '#base/filled';
import { sanitizeBibliography } from '#rules/papers/bibliography';
import type { MaterialNode, MaterialView } from '#view/board';
import type { Entity } from '#view/research-graph';
import { filesOf, type Material, materialText } from './material-files.ts';
import { readingCopy, summarizeCopy } from './reading-copy.ts';
import { inUse } from './usage.ts';
import { findOf, type ViewRoom } from './view-room.ts';

type Members = Pick<
  MaterialNode,
  'kind' | 'title' | 'filename' | 'content' | 'pending' | 'material'
>;

/** What only the node of a material has. */
export function viewMaterial(room: ViewRoom, { id, removed }: Entity, material: Material): Members {
  const { name, directory } = material.body;
  const { content, ...details } = directory
    ? viewDirectory(room, material)
    : viewFile(room, id, material);
  return {
    kind: 'material',
    title: name,
    filename: name,
    content,
    ...filled({ pending: !removed && !inUse(room, id) }),
    material: {
      id,
      filename: name,
      ...details,
      ...filled({ pdfPage: findPdfPage(room, material) }),
    },
  };
}

/** A page of a PDF as a picture serves for reading and citing only. */
function findPdfPage(room: ViewRoom, { body, cites }: Material): MaterialView['pdfPage'] | null {
  if (body.mediaType !== 'image/png') return null;
  // The first source citation with a page number decides. When it does not lead to a PDF the
  // answer is null, and later citations are not tried.
  for (const { as, record = '', locator } of cites) {
    const { page } = locator ?? {};
    if (as !== 'source' || page === undefined) continue;
    const isPdf = findOf(room, record, 'material')?.body.mediaType === 'application/pdf';
    // The link names the record and not the cited version, while the page number is the one given
    // for that version.
    return isPdf ? { id: room.source.graph.rootOf(record), page } : null;
  }
  return null;
}

function viewDirectory({ source }: ViewRoom, material: Material) {
  const { name, byteSize } = material.body;
  const files = filesOf(material);
  const list = files.map(({ path }) => `- ${path}`).join('\n');
  // A single absent file makes the whole folder count as not local; a folder without files counts
  // as local, because `every` holds for an empty list.
  const local = mapFetched(files, ({ hash }) => source.isLocal(hash)).every(Boolean);
  return { content: `目录：${name}\n\n${list}`, directory: true as const, byteSize, local };
}

function viewFile(room: ViewRoom, id: string, { body }: Material) {
  const { source } = room;
  const { object, byteSize, origin, bibliography, mediaType } = body;
  const local = object !== undefined && source.isLocal(object);
  // Without an object there is no file that a copy could stand for, so none is looked up.
  const copy = object ? readingCopy(room, id) : null;
  const summary = copy && summarizeCopy(room, copy);
  // The abstract uses `||`, so an empty one in the bibliography gives way to that of the copy. A
  // file is called textless only if it is here, has no copy and yields null as its text; one that
  // is elsewhere is not judged.
  return {
    content: summary?.content ?? materialText(room, body),
    ...(object ? { byteSize, sha256: object } : { unfetched: true as const }),
    local,
    ...filled({
      origin,
      bibliography,
      abstract: sanitizeBibliography(bibliography)?.abstract || summary?.abstract,
      mediaType,
      readingCopy: copy?.view,
      textless: !copy && local && source.text(object) === null,
    }),
  };
}
