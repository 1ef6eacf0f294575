/** The text of a reading copy: each page behind its marker, which stands nowhere else. */
export function pagedText(pages: readonly string[]): string {
  const marked = pages.map((page, index) => {
    const text = page
      .toWellFormed()
      .replaceAll('\0', '\ufffd') // a file that holds one is taken for no text
      .replace(/<!-- page \d+ -->/g, '')
      .trim();
    return `<!-- page ${index + 1} -->\n${text}`.trimEnd();
  });
  return `${marked.join('\n\n')}\n`;
}
