/*
 * Sends text through hideSecret in pieces of different sizes and compares what comes out joined
 * together, so that only the bytes count and not how they are divided.
 */
import { expect, test } from 'vitest';
import { hideSecret } from './hide-secret.ts';

// The secret has 11 characters, so two of them in a row give 22 stars. Text that only begins like
// it must come out unchanged.
test.each([
  ['in one piece', ['key sk-12345678 end'], 'key *********** end'],
  ['cut in two', ['key sk-12', '345678 end'], 'key *********** end'],
  ['byte by byte', [...'sk-12345678sk-12345678'], '*'.repeat(22)],
  ['only begun', ['key sk-12', '\n'], 'key sk-12\n'],
  ['begun at the end', ['key sk-1234'], 'key sk-1234'],
])('a secret %s', async (_, pieces, shown) => {
  const chunks = (async function* () {
    for (const piece of pieces) yield Buffer.from(piece);
  })();
  const passed = await Array.fromAsync(hideSecret(chunks, 'sk-12345678'));
  expect(Buffer.concat(passed).toString()).toBe(shown);
});
