/*
 * Turns what a caller says about the origin of a material into references and body members for its
 * record. The new bibliography is merged with the known one first, because whether the result is
 * empty helps to decide the kind of the origin. A given source becomes a single reference with the
 * key `source`.
 */
import { isText } from '#core/record-values';
import { referToVersion } from '#research/records/version-reference';
import type { ResearchRoom } from '#research/research-room';
import { sanitizeBibliography } from '#rules/papers/bibliography';
import { parsePaperIdentifier } from '#rules/papers/paper-identifier';
import { isWebLink } from '#rules/safe-link';
import type { CiteLocator } from '#view/projected-record';
import type { MaterialBody } from '#yarex4/types';
import type { MaterialPart } from './material-part.ts';

export interface SourceInput {
  /** An address, a paper identifier or a description. */
  readonly origin?: string;
  readonly bibliography?: unknown;
  /** The material that this one was taken from. */
  readonly source?: { readonly id: string; readonly locator?: CiteLocator };
}

/** Where a material comes from; `known` is what its record says already. */
export async function describeSource(
  room: Pick<ResearchRoom, 'nativeTarget'>,
  { origin, bibliography, source }: SourceInput,
  known: Partial<MaterialBody> = {},
): Promise<MaterialPart> {
  // The spread order lets a new field replace the known one of the same name, while the other
  // known fields stay.
  const entry = { ...known.bibliography, ...sanitizeBibliography(bibliography) };
  const isPublished = Object.keys(entry).length > 0;
  return {
    refs: source ? [await referToVersion(room, { ...source, key: 'source', rel: 'source' })] : [],
    body: {
      ...(isPublished && { bibliography: entry }),
      ...(isText(origin) && { origin: { kind: kindOfOrigin(origin, isPublished), uri: origin } }),
    },
  };
}

function kindOfOrigin(origin: string, isPublished: boolean): string {
  // Bibliography outranks the form of the origin: a web link counts as `publication` once one
  // field is known, and as `web` only without any.
  if (isPublished || parsePaperIdentifier(origin)) return 'publication';
  return isWebLink(origin) ? 'web' : 'local-import';
}
