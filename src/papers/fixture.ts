/*
 * Builds small Office packages and PDFs in memory, so that tests can read them without sample
 * files. An Office package is made from named parts that are wrapped, given the same relations and
 * zipped under `office/`, with a type list and root relations that lead to the first part. A PDF
 * is made from a list of objects whose numbers follow from their places in that list, so
 * references and order must change together.
 */
import { deflateSync } from 'node:zlib';
import { strToU8, zipSync } from 'fflate';
import { officeMediaTypeForKind, type officeMediaTypes } from '#rules/file-kinds';

/**
 * An Office document of these parts, the first of which is its main one. Each may use the prefixes
 * below, and each has the same relations: the last word of a type and the target, by id.
 */
export function createOffice(
  kind: keyof typeof officeMediaTypes,
  parts: { readonly [name: string]: string },
  relations: { readonly [id: string]: readonly [type: string, target: string] } = {},
): Uint8Array {
  // The order of the keys decides which part is the main one. With no parts, the root relation
  // points at the bare folder `office/`.
  const [main = ''] = Object.keys(parts);
  const related = relationsPart(relations);
  const files = {
    '[Content_Types].xml': `<Override ContentType="${officeMediaTypeForKind(kind)}.main+xml"/>`,
    '_rels/.rels': relationsPart({ main: ['officeDocument', `office/${main}`] }),
    ...Object.fromEntries(
      Object.entries(parts).flatMap(([name, xml]) => [
        [`office/${name}`, `<part ${namespaces}>${xml}</part>`],
        [`office/_rels/${name}.rels`, related],
      ]),
    ),
  };
  return zipSync(
    Object.fromEntries(Object.entries(files).map(([name, xml]) => [name, strToU8(xml)])),
  );
}

const namespaces = Object.entries({
  w: 'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  s: 'http://purl.oclc.org/ooxml/spreadsheetml/main',
  p: 'http://schemas.openxmlformats.org/presentationml/2006/main',
  a: 'http://schemas.openxmlformats.org/drawingml/2006/main',
  m: 'http://schemas.openxmlformats.org/officeDocument/2006/math',
  mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006',
  r: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
})
  .map(([prefix, uri]) => `xmlns:${prefix}="${uri}"`)
  .join(' ');

function relationsPart(relations: { readonly [id: string]: readonly [string, string] }): string {
  const list = Object.entries(relations).map(([id, [type, target]]) => {
    const mode = target.includes(':') ? 'TargetMode="External"' : '';
    return `<Relationship Id="${id}" Type="http://x/${type}" Target="${target}" ${mode}/>`;
  });
  return `<Relationships>${list.join('')}</Relationships>`;
}

/**
 * A PDF with a line of text on each page, or whatever the given commands draw. Its fonts are not in
 * it, as is usual in Chinese ones.
 */
export function createPdf(pages: readonly (string | Buffer)[]): Uint8Array {
  // Objects 1 to 5 are fixed, so page 0 is object 6 with its content in 7, and page 1 is object 8
  // with its content in 9. Another fixed object would shift all of these numbers.
  const kids = pages.map((_, index) => `${2 * index + 6} 0 R`).join(' ');
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} /MediaBox [0 0 600 800]
      /Resources << /Font << /Latin 3 0 R /Chinese 4 0 R >> >> >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H
      /DescendantFonts [5 0 R] >>`,
    `<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light
      /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >>
      /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >>`,
    ...pages.flatMap((page, index) => {
      // A string is drawn as one line, whereas a buffer is taken as ready drawing commands. The
      // length below must count the compressed bytes.
      const data = deflateSync(typeof page === 'string' ? drawLine(page) : page);
      return [
        `<< /Type /Page /Parent 2 0 R /Contents ${2 * index + 7} 0 R >>`,
        `<< /Filter /FlateDecode /Length ${data.length} >> stream\n${data.toString('latin1')}\nendstream`,
      ];
    }),
  ];
  const file = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('');
  // Latin-1 maps every byte to one character and back, so the compressed streams come through the
  // string unchanged. UTF-8 would turn bytes above 127 into two.
  return Buffer.from(`%PDF-1.7\n${file}trailer << /Root 1 0 R >>`, 'latin1');
}

function drawLine(line: string): string {
  const isLatin = /^[ -~]*$/.test(line);
  // The Chinese font is declared with a two-byte encoding, high byte first, and Node writes the
  // low one first, hence the swap: 一 becomes `4e00`. As hex digits, brackets and backslashes in
  // the text need no escapes.
  const text = isLatin ? Buffer.from(line) : Buffer.from(line, 'utf16le').swap16();
  return `BT ${isLatin ? '/Latin' : '/Chinese'} 12 Tf 50 700 Td <${text.toString('hex')}> Tj ET`;
}
