/*
 * Covers the way of a link from text to reference: transportLinks finds the real links and their
 * offsets, normalizeLinks turns them into keyed references and rewrites the text, and linkCites
 * leaves the text alone and only adds cites. The tests on whole records run against a research
 * room opened by the fixture, because ids are resolved there.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { linkCites, normalizeLinks, transportLinks } from './links.ts';
import { openResearch } from './references/fixture.ts';

const id = randomUUID();

describe('a link to a record is one', () => {
  // Several cases hold the same destination twice, once as code. Marking each destination with its
  // offset before the Markdown is parsed tells the two apart, so only the real one is returned.
  test.each([
    ['in a text', `See [A](qel:${id}).`],
    ['as an image', `![A](qel:${id})`],
    ['with a title', `[A](qel:${id} "qel:${id}")`],
    ['in a quotation, below the same in its code', `>     [A](qel:${id})\n>\n> [A](qel:${id})`],
    ['after the same in a code span', `\`[A](qel:${id})\` [A](qel:${id})`],
    ['that is defined below', `[A][1]\n\n[1]: qel:${id}`],
  ])('%s', (_, text) => {
    const [link, ...others] = transportLinks(text);
    expect([link, others]).toEqual([expect.objectContaining({ target: id, label: 'A' }), []]);
    expect(text.slice(link?.start, link?.end)).toBe(`qel:${id}`);
  });

  // The bare destination does match the pattern, but the parser reports no link for it, so it has
  // no label and is left out. An empty target fails the pattern itself.
  test.each([
    ['in code', `\`[A](qel:${id})\``],
    ['in a block of code', `\`\`\`\n[A](qel:${id})\n\`\`\``],
    ['in HTML', `<a href="qel:${id}">A</a>`],
    ['that nothing links to', `qel:${id}`],
    ['without a target', '[A](qel:)'],
  ])('not %s', (_, text) => {
    expect(transportLinks(text)).toEqual([]);
  });
});

test('the links of a text become references of its record', async () => {
  const { research, saveCard } = await openResearch();
  const a = await saveCard('A');
  const b = await saveCard('B');
  // The first link finds no reference to A and takes the key link-2, since one reference exists
  // already. The second leads to B, which the 'related' reference covers in whatever version, so
  // it reuses 'plan'. The third meets link-2 again and replaces its locator: page 3 wins over page
  // 2, and slide stays the string '4' from the query.
  const body = {
    content: `[a](qel:${a.id}?page=2), [b](qel:${b.record}), [a](qel:${a.record}?page=3&slide=4)`,
  };
  const related = { key: 'plan', rel: 'related', target: { kind: 'record', id: b.id } } as const;
  expect(await normalizeLinks(research, { body, refs: [related] })).toEqual({
    body: { content: '[a](yarex:ref/link-2), [b](yarex:ref/plan), [a](yarex:ref/link-2)' },
    refs: [
      related,
      {
        key: 'link-2',
        rel: 'mention',
        target: await research.nativeTarget(a.id),
        locator: { page: 3, extensions: { 'sylvent.locator': { slide: '4' } } },
      },
    ],
  });
  // Cites are compared by the exact string of the link. The bare id of A is cited already, but its
  // version handle is another string and gets a cite of its own.
  const cites = [{ record: a.id, as: 'task' }];
  expect(await linkCites(research, { body, cites })).toEqual([
    ...cites,
    { record: b.record, as: 'mention' },
    { record: a.record, as: 'mention' },
  ]);
  // The label is trimmed and lowercased before it is compared with titles, so ' a ' still suggests
  // the card A.
  const wrong = { body: { reasoning: `[ a ](qel:${id})` }, refs: [], field: 'reasoning' };
  await expect(normalizeLinks(research, wrong)).rejects.toThrow(
    '对象已移除或不存在，请给出要引用的固定版本。 相近的有：「A」',
  );
});

// The handle in the link is matched against the references first, so the room is never asked for a
// version it does not have.
test('a link stays when the version that it leads to did not come with a clone', async () => {
  const { research } = await openResearch();
  const revision = `git:sha1:${'0'.repeat(40)}`;
  const target = { kind: 'record', id, repository: id, revision } as const;
  const refs = [{ key: 'link-1', rel: 'mention', target }];
  const body = { content: `[A](qel:${id}~sha1-${'0'.repeat(40)})` };
  expect(await normalizeLinks(research, { body, refs })).toEqual({
    body: { content: '[A](yarex:ref/link-1)' },
    refs,
  });
});

// The link shares its target with the basis, so no mention is added. Its page replaces page 1,
// while the quote is carried over because the query has none.
test('a link to a page keeps the passage that was cited before', async () => {
  const { research, saveCard } = await openResearch();
  const { id: cited } = await saveCard('A');
  const target = await research.nativeTarget(cited);
  const basis = { key: 'why', rel: 'basis', target, locator: { page: 1, quote: 'text' } };
  const body = { content: `[a](qel:${cited}?page=2)` };
  expect((await normalizeLinks(research, { body, refs: [basis] })).refs).toEqual([
    { ...basis, locator: { page: 2, quote: 'text' } },
  ]);
});
