import { failure } from '#base/failure';
import { isText } from '#core/record-values';
import { archive } from '#research/files/archive';
import { referToVersion } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import { hexOf } from '#yarex4/file-identity';
import type { MaterialBody } from '#yarex4/types';
import type { MaterialPart } from './material-part.ts';
import { parsedFolder, readingPlaces } from './places.ts';
import { readMaterial } from './read-material.ts';

export interface DerivationInput {
  /** The original of which this material is a reading copy. */
  readonly derivedFrom?: string;
  /** How it was made; the method `vision` is a transcription by a model. */
  readonly derivation?: Partial<Omit<NonNullable<MaterialBody['derivation']>, 'inputs'>>;
  /** What a parser found in the original: a JSON file or its bytes. */
  readonly readingStructure?: string | Uint8Array;
  /** The reading copy that was proofread to make this one. */
  readonly readingInput?: string;
}

/** What a reading copy was made from and how, and the place of its text; nothing for an original. */
export async function describeDerivation(
  room: Pick<ResearchRoom, 'native' | 'nativeTarget' | 'objects'>,
  { derivedFrom, derivation, readingStructure, readingInput }: DerivationInput,
): Promise<MaterialPart & { readonly place?: string }> {
  if (!derivedFrom) return { refs: [], body: {} };
  const { method = 'conversion', ...details } = derivation ?? {};
  if (method === 'vision' && !isText(details.model)) {
    throw failure('E_INPUT', 'vision 阅读副本需要写明模型（model）。');
  }
  const folder = parsedFolder(await readMaterial(room, derivedFrom));
  const places = readingPlaces(folder, { isProofread: Boolean(readingInput) });
  const refs = [
    await referToVersion(room, { id: derivedFrom, key: 'original', rel: 'derived-from' }),
  ];
  if (readingInput) {
    const input = { id: readingInput, key: 'reading-input', rel: 'sylvent.reading-input' };
    refs.push(await referToVersion(room, input));
  }
  const structure =
    readingStructure &&
    (await archive(room, readingStructure, {
      preferredPath: places.structure,
      mediaType: 'application/json',
    }));
  if (structure) refs.push({ key: 'structure', rel: 'file', target: structure });
  return {
    refs,
    body: {
      derivation: {
        ...details,
        inputs: ['original'],
        method: method === 'vision' ? 'model-transcription' : method,
        ...(structure && {
          structure: { sha256: hexOf(structure.digest), byteSize: structure.size },
        }),
      },
    },
    place: places.text,
  };
}
