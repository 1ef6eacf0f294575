import { cutText } from '#base/cut-text';
import { isWebLink } from './safe-link.ts';

/** The name of a project folder, made of any text; empty when nothing of it can stay. */
export function sanitizeProjectFolderName(raw: string, maxLength = 54): string {
  const name = raw
    .replace(/[/\\:\0]+/g, '-')
    .replace(/^[\s.]+/, '') // a folder that begins with a dot is hidden
    .replace(/\s+/g, ' ');
  return cutText(name, maxLength).trim();
}

export function suggestProjectNameFromPaperFile(filename: string): string {
  return sanitizeProjectFolderName(withoutPdf(basename(filename)).replace(/_+/g, ' '));
}

/** From the link, arXiv id or DOI of a paper; empty when it says nothing that names the paper. */
export function suggestProjectNameFromPaperInput(raw: string): string {
  const input = raw.trim();
  const [, arxiv] = arxivPattern.exec(input) ?? [];
  if (arxiv) return `arXiv-${arxiv}`;
  const [, doi] = doiPattern.exec(input) ?? [];
  if (doi) return sanitizeProjectFolderName(`DOI-${doi}`);
  const path = isWebLink(input) ? URL.parse(input)?.pathname : null;
  const name = withoutPdf(basename(path ?? ''));
  if (/^(?:pdf|download|view|article|paper)$/i.test(name)) return '';
  return sanitizeProjectFolderName(decode(name).replaceAll('_', ' '));
}

const arxivPattern =
  /(?:arxiv\.org\/(?:abs|pdf)\/|10\.48550\/arxiv\.|arxiv:\s*)(\d{4}\.\d{4,5}(?:v\d+)?)/i;
const doiPattern = /(?:^|doi\.org\/|doi:\s*)(10\.\d{4,9}\/[^\s?#]+)/i;

/** `parentPath` is where the new project will lie: it must not land on the folder that it is made of. */
export function suggestProjectNameFromFolder(folderPath: string, parentPath = ''): string {
  const name = sanitizeProjectFolderName(basename(folderPath), 48);
  const target = normalize(`${normalize(parentPath)}/${name}`);
  return name && parentPath && target === normalize(folderPath) ? `${name}-sylvent` : name;
}

/** Compares paths as they are written, of any system. */
export function isSameOrSubdirectory(baseDir: string, candidateDir: string): boolean {
  const base = normalize(baseDir);
  const candidate = normalize(candidateDir);
  return base !== '' && (candidate === base || candidate.startsWith(`${base}/`));
}

/** The folder that a request to import a project names; empty for every other request. */
export function extractImportProjectFolder(request: string): string {
  const form = /^\s*(?:导入已有项目\s*[:：]|import existing project:)(.*)$/is;
  return form.exec(request)?.[1]?.trim() ?? '';
}

function basename(path: string): string {
  return path.trim().split(/[/\\]/).findLast(Boolean) ?? '';
}

function normalize(path: string): string {
  const plain = path.trim().replaceAll('\\', '/').replace(/\/+$/, '');
  return /^[a-z]:/i.test(plain) ? plain.toLowerCase() : plain;
}

function withoutPdf(filename: string): string {
  return filename.replace(/\.pdf$/i, '');
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text; // a per cent sign that encodes nothing
  }
}
