export const manifestPath = 'yarex/manifest.json';

/** Where the research lies, and where everything lies that is kept of a project. */
export const researchPaths = [manifestPath, 'yarex/records', 'yarex/canvases'];
export const metadataPaths = [...researchPaths, 'yarex/conversations'];

const pattern =
  /^yarex\/(?:manifest|(?<folder>records|canvases)\/(?<id>[^/]+)|conversations\/(?<conversation>[^/]+)\/(?:conversation|turns\/(?<turn>[^/]+)))\.json$/;

export interface MetadataPath {
  readonly folder?: 'records' | 'canvases';
  readonly id?: string;
  readonly conversation?: string;
  readonly turn?: string;
}

/** What a path says about its file, or null when it is no file of the record. */
export function parseMetadataPath(path: string): MetadataPath | null {
  return pattern.exec(path)?.groups ?? null;
}

/** Whether a file belongs to the record: a file manager or an editor leaves others beside it. */
export function isMetadata(path: string): boolean {
  return pattern.test(path);
}
