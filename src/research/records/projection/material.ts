/*
 * Describes a material by its file or, for a directory, by the total size of its entries. Other
 * stored fields pass through.
 */
import type { ProjectedMaterial } from '#view/projected-record';
import { hexOf } from '#yarex4/file-identity';
import type { MaterialBody } from '#yarex4/types';
import type { Cited } from './cited.ts';

export function projectMaterial(body: MaterialBody, cited: Cited): ProjectedMaterial {
  const { title, origin, content, directory, derivation } = body;
  const file = cited.file(content ?? '');
  // An entry without a cited file counts as 0, so sizes 10, none and 5 add up to 15. This sum is
  // spread later than the file's size and replaces it.
  const sizes = directory?.entries.map((entry) => cited.file(entry.file)?.size ?? 0);
  return {
    ...body,
    name: title,
    origin: origin?.uri || origin?.description || '',
    ...(file && {
      object: hexOf(file.digest),
      byteSize: file.size,
      mediaType: file.mediaType ?? 'application/octet-stream',
    }),
    ...(sizes && { byteSize: sizes.reduce((sum, size) => sum + size, 0) }),
    ...(derivation?.method === 'model-transcription' && {
      derivation: { ...derivation, method: 'vision' },
    }),
  };
}
