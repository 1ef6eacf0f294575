import { extname } from 'node:path';
import { officeMediaTypeForKind } from '#rules/file-kinds';
import type { ReadableKind } from './readable-kind.ts';

/** The media type of a file; where neither its sender nor its name tells, what it holds does. */
export function mediaTypeOf(
  name: string,
  { declared, kind }: { declared?: string; kind: ReadableKind | null },
): string {
  const extension = extname(name).slice(1).toLowerCase();
  const named = declared || (extension === 'csv' ? 'text/csv' : officeMediaTypeForKind(extension));
  if (named && named !== unknownType) return named;
  return kind === 'pdf' ? 'application/pdf' : (officeMediaTypeForKind(kind ?? '') ?? unknownType);
}

const unknownType = 'application/octet-stream';
