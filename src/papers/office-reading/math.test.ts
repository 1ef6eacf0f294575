/*
 * Checks how single formulas are written as TeX, including operators, scripts, roots, accents,
 * matrices and brackets. Each case is wrapped in a formula element, parsed and compared with the
 * exact text.
 */
import { expect, test } from 'vitest';
import { mathText } from './math.ts';
import { parseXml, type XmlElement } from './xml.ts';

test.each([
  [
    '<m:nary><m:naryPr><m:chr m:val="∑"/></m:naryPr><m:sub>[i]</m:sub><m:sup>[n]</m:sup><m:e>[x]</m:e></m:nary>',
    '∑_{i}^{n}{x}',
  ],
  ['<m:sSubSup><m:e>[x]</m:e><m:sub>[i]</m:sub><m:sup>[2]</m:sup></m:sSubSup>', '{x}_{i}^{2}'],
  ['<m:rad><m:deg>[3]</m:deg><m:e>[x]</m:e></m:rad>[y]', '\\sqrt[3]{x}y'],
  ['<m:acc><m:accPr><m:chr m:val="\u0304"/></m:accPr><m:e>[x]</m:e></m:acc>', 'x\u0304'],
  [
    '<m:m><m:mr><m:e>[1]</m:e><m:e>[2]</m:e></m:mr><m:mr><m:e>[3]</m:e><m:e>[4]</m:e></m:mr></m:m>',
    '1 & 2 \\\\ 3 & 4',
  ],
  ['<m:d><m:dPr><m:begChr m:val="["/></m:dPr><m:e>[a]</m:e><m:e>[b]</m:e></m:d>', '[a|b)'],
])('%s is written as %s', (xml, text) => {
  const uri = 'http://schemas.openxmlformats.org/officeDocument/2006/math';
  // In the cases `[x]` is short for a run with one character. The `"["` of the bracket case is
  // untouched, as no letter and closing bracket follow it.
  const runs = xml.replace(/\[(\w)\]/g, '<m:r><m:t>$1</m:t></m:r>');
  expect(mathText(parseXml(`<m:oMath xmlns:m="${uri}">${runs}</m:oMath>`) as XmlElement)).toBe(
    text,
  );
});
