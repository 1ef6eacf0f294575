/*
 * Checks what `FileFacts` tells about stored files: whether they are here, their text, and whether
 * a quote stands in it. The tests run against a content fixture with a real `YarexObjects` and
 * `Derived`, wired as in `CurrentResearch`, so they also cover how a change to a file reaches
 * results computed earlier.
 */
import { expect, test } from 'vitest';
import { Derived } from '#base/derived';
import { mapFetched, whenFetched } from '#base/fetched';
import { sha256 } from '#system/digest';
import { identityOf, openContent } from '#yarex4/content/fixture';
import { FileFacts } from './file-facts.ts';
import { YarexObjects } from './file-index.ts';

async function openFacts() {
  const { tree, content } = await openContent();
  const derived = new Derived();
  const objects = new YarexObjects({ content }, { onChange: (hash) => facts.forget(hash) });
  const facts = new FileFacts({ objects, derived });
  // The key holds hash and quote, so reading the same pair again gives another answer only if the
  // change got through to `derived`.
  const read = (hash: string, quote = 'some words') =>
    whenFetched(() =>
      derived.get(`facts:${hash}:${quote}`, () => [
        facts.isLocal(hash),
        facts.text(hash),
        facts.checkQuote(hash, quote),
      ]),
    );
  const put = async (bytes: string | Uint8Array) =>
    (await objects.put(Buffer.from(bytes), { filename: 'a' })).sha256;
  return { tree, derived, objects, facts, read, put };
}

// Expected are `isLocal`, `text` and `checkQuote`, in this order. Quotes match regardless of
// spacing: `b a` is found where one `ab` meets the next. The long texts have 2 MiB, too much to
// show but not to search, and 16 MiB, too much for both. The byte 0xff is not valid UTF-8.
test.each<[string, string | Uint8Array, string, unknown[]]>([
  ['a text', 'So me\nwords', 'some words', [true, 'So me\nwords', 'verified']],
  ['a text that says something else', 'text', 'some words', [true, 'text', 'missing']],
  ['a blank', ' \n', 'a', [true, null, 'missing']],
  ['no text', Buffer.from([0xff]), 'a', [true, null, 'unchecked']],
  ['a text too long to be shown', 'ab'.repeat(2 ** 20), 'b a', [true, null, 'verified']],
  ['a text too long to be searched', 'ab'.repeat(2 ** 23), 'b a', [true, null, 'unchecked']],
])('what is known of %s', async (_, bytes, quote, expected) => {
  const { read, put } = await openFacts();
  expect(await read(await put(bytes), quote)).toEqual(expected);
});

test('a file that went is missed, and known again when it comes back', async () => {
  const { tree, objects, read, put } = await openFacts();
  const hash = await put('some words');
  const present = [true, 'some words', 'verified'];
  expect(await read(hash)).toEqual(present);
  await tree.remove('materials');
  await tree.remove('.sylvent');
  // Makes the objects notice that the file is gone; the read after it depends on that.
  await objects.allVerified();
  expect(await read(hash)).toEqual([false, null, 'unchecked']);
  await put('some words');
  expect(await read(hash)).toEqual(present);
});

test('a view reads more texts than are kept at a time', async () => {
  const { tree, objects, facts, derived } = await openFacts();
  const texts = Array.from({ length: 150 }, (_, index) => `text ${index}`);
  const hashes = texts.map((text, index) => {
    // Registers identity and path before the file exists; the texts are written only afterwards.
    objects.register({ ...identityOf(text), path: `${index}` });
    return sha256(text);
  });
  await Promise.all(texts.map((text, index) => tree.write(`${index}`, text)));
  // Each text is derived under its own key, so the view can finish although `facts` does not keep
  // all 150 at once.
  const view = () =>
    mapFetched(hashes, (hash) => derived.get(`text:${hash}`, () => facts.text(hash)));
  expect(await whenFetched(view)).toEqual(texts);
});
