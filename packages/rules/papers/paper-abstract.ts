import { cutText } from '#base/cut-text';

/** What the literature library writes in place of an abstract that it does not have. */
export const missingAbstractNote = '文献库里没有这篇的摘要。';

/** The abstract on the first two pages of a paper's reading copy; empty when there is none. */
export function extractPaperAbstract(text: string): string {
  const lines: string[] = [];
  let isInside = false;
  for (const line of readFrontPages(text)) {
    const start = isInside ? null : abstractStart.exec(line);
    if (start) {
      isInside = true;
      lines.push(start[1] ?? '');
    } else if (isInside) {
      if (abstractEnds.some((end) => end.test(line))) break;
      lines.push(line);
    }
  }
  const abstract = joinLines(lines);
  return abstract.length < 40 ? '' : shorten(abstract);
}

/** The abstract that the literature library wrote into a material, or else that of a paper. */
export function extractStoredMarkdownAbstract(text: string): string {
  const section = /^## *(?:摘要|Abstract)[\r\n]+/im.exec(text);
  if (!section) return extractPaperAbstract(text);
  const abstract = text.slice(section.index + section[0].length).trim();
  return abstract === missingAbstractNote ? '' : cutText(abstract, 4000);
}

function readFrontPages(text: string): string[] {
  const end = text.search(/<!-- page (?:[3-9]|[1-9]\d+) -->/);
  return (end < 0 ? text : text.slice(0, end))
    .split(/\r\n?|\n/)
    .map((line) => line.trim())
    .filter((line) => !/^<!-- page \d+ -->$/.test(line));
}

/** A heading, alone or with the beginning of the abstract behind it. */
const abstractStart =
  /^[#*\s]*(?:Abstract|ABSTRACT|摘\s*要)(?:[*\s]*[:：.—–-][*\s]*|\s{2,}|\**$)(.*)$/;

const abstractEnds = [
  /^#{1,6}\s+\S/,
  /^[1IⅠ][.\s]\s*(?:(?:Introduction|Background|Related Work|Preliminaries)\b|引\s*言|绪\s*论|背\s*景)/i,
  /^\*{0,2}(?:Introduction|引\s*言|绪\s*论)\*{0,2}$/i,
  /^\*{0,2}(?:(?:Key\s*words?|Index\s+Terms|CCS\s+Concepts|Subject\s+Headings)\b|关键词|关键字|中图分类号)/i,
  /^(?:\*(?!\*)|[∗†‡§])\s*\S/, // a footnote; two asterisks begin a bold word of the abstract
  /^(?:Equal\s+contribution|Corresponding\s+author|Proceedings\s+of)\b/i,
  /^(?:Preprint\.|arXiv:\s*\d{4}\.\d{4,5})/i,
];

function joinLines(lines: readonly string[]): string {
  return lines
    .join('\n')
    .replace(/([A-Za-z])-\n(?=[a-z])/g, '$1')
    .replace(/([\u4e00-\u9fff])\n(?=[\u4e00-\u9fff])/g, '$1')
    .split(/\n{2,}/)
    .map((paragraph) => paragraph.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join('\n\n');
}

function shorten(abstract: string): string {
  const limit = 1800;
  if (abstract.length <= limit) return abstract;
  const cut = cutText(abstract, limit);
  // Half a word goes; Chinese has no blanks, and its last one may stand far ahead.
  return `${cut.replace(/\s+[^\s\u4e00-\u9fff]*$/, '')}…`;
}
