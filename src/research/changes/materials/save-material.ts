import { failure } from '#base/failure';
import { isText } from '#core/record-values';
import { crossPlatformBasename } from '#core/workfiles/safe-names';
import type { DocumentReaders } from '#research/document-readers';
import { newRecord } from '#research/records/new-record';
import type { ResearchRoom, SavedRecord } from '#research/research-room';
import { isWebLink } from '#rules/safe-link';
import type { Author } from '#view/projected-record';
import type { MaterialBody } from '#yarex4/types';
import { type DerivationInput, describeDerivation } from './derivation.ts';
import { archiveFile } from './file.ts';
import { archiveFolder } from './folder.ts';
import type { MaterialPart } from './material-part.ts';
import { pageImagePath, parsedFolder } from './places.ts';
import { fileOf, type Material, readMaterial } from './read-material.ts';
import type { ReadableKind } from './readable-kind.ts';
import { describeSource, type SourceInput } from './source.ts';

/** With `bytes`, a `file` or a `directory`; without any, only its origin is known so far. */
export interface NewMaterial extends SourceInput, DerivationInput {
  readonly name?: string;
  readonly bytes?: Uint8Array;
  readonly file?: string;
  readonly directory?: string;
  readonly mediaType?: string;
  /** The id of a material whose original was missing until now. */
  readonly fills?: string;
  /** Whether the original may take the place of a mere abstract. */
  readonly replaceAbstract?: boolean;
}

export type MaterialRoom = Pick<
  ResearchRoom,
  'core' | 'native' | 'nativeTarget' | 'objects' | 'saveRecord'
> & { readonly readers: DocumentReaders | null };

export interface SavedMaterial extends SavedRecord {
  readonly material: Material;
  /** What a reader could make of its file. */
  readonly kind: ReadableKind | null;
}

/** Archives a material and commits its record. Only within `mutate`. */
export async function saveMaterial(
  room: MaterialRoom,
  input: NewMaterial,
  author?: Author,
): Promise<SavedMaterial> {
  const previous = await readIncomplete(room, input);
  const title = readTitle(input) || previous?.body.title;
  if (!isText(title)) throw failure('E_INPUT', '材料需要名称。');
  const source = await describeSource(room, input, previous?.body);
  const derivation = await describeDerivation(room, input);
  const content = await archiveContent(room, input, { title, place: derivation.place });
  const refs = [...source.refs, ...derivation.refs, ...content.refs];
  const replaced = new Set(refs.map(({ key }) => key));
  const kept = previous?.refs.filter(({ key }) => !replaced.has(key)) ?? [];
  const parts = { ...source.body, ...derivation.body, ...content.body };
  const body: MaterialBody = { ...previous?.body, title, ...parts };
  const material: Material = {
    ...(previous ?? newRecord('material', { body })),
    refs: [...kept, ...refs],
    body: body as Material['body'],
  };
  const saved = await room.saveRecord(material, { author, previous });
  return { ...saved, material, kind: content.kind ?? null };
}

/** The name of a file may come with its path; the slash in the title of a paper is part of it. */
function readTitle({ name = '', bibliography, derivedFrom }: NewMaterial): string {
  return bibliography || derivedFrom ? name : crossPlatformBasename(name);
}

/** The material to complete: its original is missing, or is an abstract that may be replaced. */
async function readIncomplete(
  room: MaterialRoom,
  { fills, file, bytes, directory, replaceAbstract }: NewMaterial,
): Promise<Material | null> {
  if (!fills) return null;
  const material = await readMaterial(room, fills);
  const { content, directory: folder } = material.body;
  if (!content && !folder) return material;
  const isAbstract = fileOf(material)?.mediaType === 'text/markdown';
  if (replaceAbstract && isAbstract && !directory && (file || bytes)) return material;
  throw failure('E_INPUT', '这份材料已经有原件。');
}

async function archiveContent(
  room: MaterialRoom,
  input: NewMaterial,
  { title, place }: { title: string; place?: string },
): Promise<MaterialPart & { readonly kind?: ReadableKind | null }> {
  const { directory, file, bytes, mediaType, origin = '' } = input;
  if (directory) return archiveFolder(room, directory, { title });
  const source = file || bytes;
  if (source) {
    const preferredPath = place ?? (await findPagePlace(room, input));
    return archiveFile(room, source, {
      name: title,
      mediaType,
      isFromWeb: isWebLink(origin),
      preferredPath,
    });
  }
  if (!isText(origin)) throw failure('E_INPUT', '没有原件时需要来源标识。');
  return { refs: [], body: {} };
}

/** The image of a page lies with all else that was made from its paper. */
async function findPagePlace(
  room: MaterialRoom,
  { source, mediaType }: NewMaterial,
): Promise<string | undefined> {
  const page = source?.locator?.page;
  if (!source || !page || mediaType !== 'image/png') return undefined;
  return pageImagePath(parsedFolder(await readMaterial(room, source.id)), page);
}
