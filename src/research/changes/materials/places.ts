import { posix } from 'node:path';
import { safeFilename } from '#core/workfiles/safe-names';
import { englishFilename, englishSlug } from '#core/workfiles/slugs';
import { fileOf, type Material } from './read-material.ts';

export interface FileNaming {
  readonly isPaper: boolean;
  /** Whether it was read from a website, whose pages are named by their titles. */
  readonly isCapture: boolean;
  /** What the file is opened by; a material is often named without it. */
  readonly extension: string;
}

/** Where a file goes that does not lie in the workspace yet. */
export function placeOfFile(
  name: string,
  { isPaper, isCapture, extension }: FileNaming,
): { directory: string; filename: string } {
  const isWhole = name.toLowerCase().endsWith(extension.toLowerCase());
  const filename = isWhole ? name : name + extension;
  if (isPaper) return { directory: 'papers', filename: safeFilename(filename, 'paper.pdf') };
  return {
    directory: 'materials',
    filename: isCapture
      ? englishFilename(filename, 'web-page.md')
      : safeFilename(filename, 'material'),
  };
}

/** The folder of all that was made from a paper or document. */
export function parsedFolder(material: Material): string {
  const path = fileOf(material)?.path;
  const name = path
    ? posix.parse(path).name
    : material.body.title.replace(/\.(?:pdf|docx|xlsx|pptx|md)$/i, '');
  return `papers/.parsed/${englishSlug(name, { fallback: 'paper', id: material.id })}`;
}

export function readingPlaces(folder: string, { isProofread }: { isProofread: boolean }) {
  const suffix = isProofread ? '-proofread' : '';
  return { text: `${folder}/reading${suffix}.md`, structure: `${folder}/structure${suffix}.json` };
}

export function pageImagePath(folder: string, page: number): string {
  return `${folder}/pages/page-${String(page).padStart(3, '0')}.png`;
}
