import type { ResearchRoom } from '#research/research-room';
import type { FileTarget } from '#yarex4/types';

/** Takes a file or bytes into the workspace, and returns them as records refer to them. */
export async function archive(
  { objects }: Pick<ResearchRoom, 'objects'>,
  source: string | Uint8Array,
  { mediaType, ...place }: ArchivePlace & { mediaType?: string },
): Promise<FileTarget> {
  const { sha256, byteSize, path } =
    typeof source === 'string'
      ? await objects.putFile(source, place)
      : await objects.put(source, place);
  const type = mediaType && { mediaType };
  return { kind: 'file', digest: `sha256:${sha256}`, size: byteSize, path, ...type };
}

/** Without a `preferredPath` a file that lies in the workspace already stays where it is. */
export interface ArchivePlace {
  readonly preferredPath?: string;
  readonly directory?: string;
  readonly filename?: string;
}
