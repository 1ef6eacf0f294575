/*
 * Checks the whole way from the bytes of a package to the Markdown of its pages and the notes on
 * what was left out. The tests build a package with `createOffice`, pass it to `officeReading` and
 * compare the exact text, so blank lines and page marks count too. Text documents, workbooks and
 * presentations are covered, then the two limits: on the length of the text and on what may be
 * unpacked.
 */
import { describe, expect, test } from 'vitest';
import { createOffice } from './fixture.ts';
import { OfficePackage } from './office-reading/package.ts';
import { officeReading } from './office-reading.ts';

/** A paragraph of a text document. */
const w = (text: string, properties = '') =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;

describe('a text document', () => {
  // List 7 is the one that `numbering.xml` below defines, with numbers from 3 at level 0 and
  // bullets at level 1.
  const item = (level: number, list = 7) =>
    `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>`;
  // Puts a body into a document with fixed styles, numbering and relations. Style `Own` is a
  // heading only through the style it is based on, and `Loop` is based on itself, so following the
  // chain must come to an end.
  const read = (body: string, notes = '') => {
    const parts = {
      'document.xml': `<w:body>${body}</w:body>`,
      'styles.xml': `
        <w:style w:styleId="1"><w:name w:val="heading 2"/></w:style>
        <w:style w:styleId="Own"><w:name w:val="Mine"/><w:basedOn w:val="1"/></w:style>
        <w:style w:styleId="Loop"><w:basedOn w:val="Loop"/></w:style>`,
      'numbering.xml': `
        <w:abstractNum w:abstractNumId="0">
          <w:lvl w:ilvl="0"><w:start w:val="3"/><w:numFmt w:val="decimal"/></w:lvl>
          <w:lvl w:ilvl="1"><w:numFmt w:val="bullet"/></w:lvl>
        </w:abstractNum>
        <w:num w:numId="7"><w:abstractNumId w:val="0"/></w:num>`,
      'notes.xml': notes,
    };
    // The space and the brackets in the first address would break a Markdown link unless escaped.
    // The second has a colon, so the fixture marks it external too, and only its scheme keeps it
    // from becoming a link.
    const relations = {
      styles: ['styles', 'styles.xml'],
      lists: ['numbering', 'numbering.xml'],
      notes: ['footnotes', 'notes.xml'],
      web: ['hyperlink', 'https://example.org/a (b)'],
      script: ['hyperlink', 'javascript:alert(1)'],
    } as const;
    return officeReading(createOffice('docx', parts, relations), 'docx').text;
  };

  // Each case gives a name, a body and the text expected on page 1. In the list case, the numbers
  // start at 3 and go on to 4 after a plain paragraph, and the bullet is indented by four spaces.
  test.each([
    [
      'headings',
      w('一', '<w:pStyle w:val="Own"/>') + w('Text', '<w:pStyle w:val="Loop"/>'),
      '## 一\n\nText',
    ],
    [
      'lists',
      w('a', item(0)) + w('b', item(1)) + w('Text') + w('c', item(0)),
      '3. a\n    - b\n\nText\n\n4. c',
    ],
    [
      'links to the web only',
      `<w:p><w:hyperlink r:id="web"><w:r><w:t>A</w:t></w:r></w:hyperlink>
       <w:hyperlink r:id="script"><w:r><w:t>B</w:t></w:r></w:hyperlink></w:p>`,
      '[A](https://example.org/a%20%28b%29)B',
    ],
    [
      'powers and formulas',
      `<w:p><w:r><w:t>10</w:t></w:r>
       <w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>-5</w:t></w:r>
       <m:oMath><m:f><m:num><m:r><m:t>a</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f>
       </m:oMath></w:p>`,
      '10$^{-5}$$\\frac{a}{2}$',
    ],
    [
      'what is shown: not what was deleted or is hidden, and one form of what has several',
      `<w:p><w:r><w:rPr><w:vanish/></w:rPr><w:t>hidden</w:t></w:r><w:ins><w:r><w:t>new</w:t></w:r></w:ins><w:del><w:r><w:delText>old</w:delText></w:r></w:del>
       <mc:AlternateContent><mc:Choice><w:r><w:t>!</w:t></w:r></mc:Choice>
       <mc:Fallback><w:r><w:t>!</w:t></w:r></mc:Fallback></mc:AlternateContent></w:p>`,
      'new!',
    ],
    ['text, but no page marks in it', w('a &lt;!-- page 9 --&gt;'), 'a'],
  ])('keeps %s', (_, body, text) => {
    // The head mark and the last line break are added here, so the cases leave them out. In the
    // last case, the mark written into the document must vanish, or it would read as the start of
    // another page.
    expect(read(body)).toBe(`<!-- page 1 -->\n${text}\n`);
  });

  // The note has id 4 but is shown as 1, because notes are numbered in the order in which the text
  // names them. It comes before the paragraph `More`, not at the end of the page.
  test('keeps its notes behind the paragraph that names them', () => {
    const body = '<w:p><w:r><w:t>Text</w:t><w:footnoteReference w:id="4"/></w:r></w:p>';
    const notes = `<w:footnote w:id="4">${w('Note')}</w:footnote>`;
    expect(read(body + w('More'), notes)).toBe('<!-- page 1 -->\nText[^1]\n\n[^1]: Note\n\nMore\n');
  });

  const shownEnd = '<w:lastRenderedPageBreak/>';
  const forcedEnd = '<w:br w:type="page"/>';
  const cell = (text: string) => `<w:tc><w:p><w:r>${text}</w:r></w:p></w:tc>`;
  // In the second case a recorded page end exists, so the forced one counts as a mere line break;
  // counting both would leave an empty page between `a` and `b`. The end in front of `b` must also
  // move ahead of its `## `. In the table, both cells of the second row record the same end, which
  // must count once.
  test.each([
    [
      'where its author ended them',
      `<w:p><w:r><w:t>a</w:t>${forcedEnd}</w:r></w:p>${w('b')}`,
      ['a', 'b'],
    ],
    [
      'where they were shown to end',
      `<w:p><w:r><w:t>a</w:t>${forcedEnd}</w:r></w:p>
       <w:p><w:pPr><w:pStyle w:val="1"/></w:pPr><w:r>${shownEnd}<w:t>b</w:t></w:r></w:p>
       <w:p><w:r><w:t>c</w:t>${shownEnd}<w:t>d</w:t></w:r></w:p>`,
      ['a', '## b\n\nc', 'd'],
    ],
    [
      'also within a table',
      `<w:tbl><w:tr>${cell('<w:t>a|</w:t>')}${cell('')}</w:tr>
       <w:tr>${cell(`${shownEnd}<w:t>b</w:t>`)}${cell(`${shownEnd}<w:t>c</w:t>`)}</w:tr></w:tbl>`,
      ['| a\\| |  |\n| --- | --- |', '| b | c |\n| --- | --- |'],
    ],
  ])('has its pages %s', (_, body, pages) => {
    expect(read(body)).toBe(
      `${pages.map((page, index) => `<!-- page ${index + 1} -->\n${page}`).join('\n\n')}\n`,
    );
  });
});

test('a workbook becomes tables with its values as they are shown', () => {
  // Both sheets use the same relation, so the second one is left out for its `state` alone and not
  // for lack of content. The phonetic `wen` must not show up beside the word it belongs to.
  const parts = {
    'workbook.xml': `<s:sheets><s:sheet name="数据" r:id="one"/>
      <s:sheet name="Hidden" state="hidden" r:id="one"/></s:sheets>`,
    'styles.xml': `
      <s:numFmts><s:numFmt numFmtId="164" formatCode="yyyy&quot;年&quot;m&quot;月&quot;d&quot;日&quot;"/></s:numFmts>
      <s:cellXfs><s:xf numFmtId="0"/><s:xf numFmtId="164"/><s:xf numFmtId="10"/></s:cellXfs>`,
    'strings.xml': `<s:si><s:t>温度</s:t><s:rPh><s:t>wen</s:t></s:rPh></s:si>
      <s:si><s:r><s:t>m</s:t></s:r><s:r><s:rPr><s:vertAlign val="superscript"/></s:rPr><s:t>2</s:t></s:r></s:si>`,
    'sheet.xml': `<s:sheetData>
      <s:row r="1"><s:c r="A1" s="1"/><s:c r="B1" t="inlineStr"><s:is><s:t>Title</s:t></s:is></s:c></s:row>
      <s:row r="3"><s:c r="B3" t="s"><s:v>0</s:v></s:c><s:c r="D3" t="s"><s:v>1</s:v></s:c></s:row>
      <s:row r="4"><s:c r="B4" s="1"><s:v>45356</s:v></s:c><s:c r="C4" s="2"><s:f>A1</s:f><s:v>0.125</s:v></s:c>
        <s:c r="D4"><s:v>0.30000000000000004</s:v></s:c></s:row>
      <s:row r="5"><s:c r="B5" t="b"><s:v>1</s:v></s:c><s:c r="C5"><s:f>SUM(A1:A2)</s:f></s:c>
        <s:c r="D5" t="e"><s:v>#N/A</s:v></s:c></s:row>
      </s:sheetData><s:hyperlinks><s:hyperlink ref="B3" r:id="web"/></s:hyperlinks>`,
    'charts/chart1.xml': '',
  };
  const relations = {
    one: ['worksheet', 'sheet.xml'],
    styles: ['styles', 'styles.xml'],
    strings: ['sharedStrings', 'strings.xml'],
    web: ['hyperlink', 'https://example.org'],
  } as const;
  const { text, derivation } = officeReading(createOffice('xlsx', parts, relations), 'xlsx');
  // A row with one filled cell becomes a paragraph, and the empty column A is dropped from the
  // table while the gap at C3 stays. A formula gives way to its stored value, as in C4, and is
  // shown itself where it has none, as in C5. The hidden sheet still takes up page 2.
  expect(text).toBe(`<!-- page 1 -->
## 数据

Title

| [温度](https://example.org) |  | m$^{2}$ |
| --- | --- | --- |
| 2024年3月5日 | 12.5% | 0.3 |
| TRUE | =SUM(A1:A2) | #N/A |

<!-- page 2 -->
`);
  // The array must match in length as well, so a fourth issue would fail here. The empty chart
  // part is enough for the second one, as left-out content is told from part names.
  expect(derivation).toMatchObject({
    method: 'sylvent.office-xlsx',
    pages: 2,
    issues: [
      expect.stringContaining('每个工作表是一页'),
      '没有收入：图表。',
      '第 2 页在原件中隐藏，内容没有收入。',
    ],
  });
});

test('a presentation becomes a page for each slide', () => {
  const shape = (place: string, body: string) =>
    `<p:sp><p:nvSpPr><p:nvPr>${place}</p:nvPr></p:nvSpPr><p:txBody>${body}</p:txBody></p:sp>`;
  const a = (text: string, properties = '') =>
    `<a:p>${properties}<a:r><a:t>${text}</a:t></a:r></a:p>`;
  // The cases here are a title, a shape within a group, a slide number that must be dropped, a
  // table and a shape that is no placeholder. In the group, `a` and `b` are list items without
  // asking for it, while `buNone` makes `c` a paragraph.
  const parts = {
    'presentation.xml': '<p:sldIdLst><p:sldId id="256" r:id="one"/></p:sldIdLst>',
    'slide.xml': `<p:cSld><p:spTree>
      ${shape('<p:ph type="title"/>', a('标题'))}
      <p:grpSp>${shape('<p:ph idx="1"/>', a('a') + a('b', '<a:pPr lvl="1"/>') + a('c', '<a:pPr><a:buNone/></a:pPr>'))}</p:grpSp>
      ${shape('<p:ph type="sldNum"/>', a('1'))}
      <p:graphicFrame><a:tbl><a:tr><a:tc><a:txBody>${a('x')}</a:txBody></a:tc></a:tr></a:tbl></p:graphicFrame>
      ${shape('', a('Free text'))}</p:spTree></p:cSld>`,
    'notes.xml': shape('<p:ph type="body"/>', a('Say this')),
  };
  const relations = { one: ['slide', 'slide.xml'], notes: ['notesSlide', 'notes.xml'] } as const;
  const { text } = officeReading(createOffice('pptx', parts, relations), 'pptx');
  expect(text).toBe(`<!-- page 1 -->
## 标题

- a
    - b

c

| x |
| --- |

Free text

备注：Say this
`);
});

// The character takes three bytes in UTF-8, so the second row has 9,000,000 and passes the limit
// of 8,000,000. The cut falls inside that row and goes back to the line break before it. Nothing
// is left for sheet B, which keeps its page mark, and the issue names page 1, where the loss
// begins.
test('a document that is too long ends with a whole line, and that is told', () => {
  const cell = (text: string) => `<s:row><s:c t="str"><s:v>${text}</s:v></s:c></s:row>`;
  const parts = {
    'workbook.xml': '<s:sheets><s:sheet name="A" r:id="a"/><s:sheet name="B" r:id="a"/></s:sheets>',
    'sheet.xml': cell('a') + cell('字'.repeat(3_000_000)),
  };
  const bytes = createOffice('xlsx', parts, { a: ['worksheet', 'sheet.xml'] });
  const { text, derivation } = officeReading(bytes, 'xlsx');
  expect(text).toBe('<!-- page 1 -->\n## A\n\n| a |\n| --- |\n\n<!-- page 2 -->\n');
  expect(derivation.issues).toContain('内容超过 8 MB，从第 1 页起没有收全。');
});

// The spaces alone would just fit; the `<part>` around them exceeds the limit. They compress to
// very little, so this also shows that the unpacked size counts. The error comes from reading,
// since the constructor unpacks nothing.
test('no more of a package is unpacked than allowed', () => {
  const bytes = createOffice('docx', { 'document.xml': ' '.repeat(1000) });
  const office = new OfficePackage(bytes, { limit: 1000 });
  expect(() => office.readText('office/document.xml')).toThrow('解包后过大');
});
