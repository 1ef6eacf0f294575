/*
 * Checks which bytes are read as a Git LFS pointer and which count as ordinary content, with each
 * case made by one small change to a valid pointer.
 */
import { describe, expect, test } from 'vitest';
import { lfsPointer } from './file-identity.ts';

const digest = `sha256:${'0123456789abcdef'.repeat(4)}`;
/**
 * All of it is ASCII, so the string length used for padding below equals the byte length.
 */
const pointer = `version https://git-lfs.github.com/spec/v1\noid ${digest}\nsize 12\n`;

describe('a Git LFS pointer', () => {
  test.each([
    ['as Git LFS writes it', pointer, 12],
    ['of an empty file', pointer.replace('size 12', 'size 0'), 0],
    ['with lines of an extension', pointer.replace('oid', `ext-0-x ${digest}\noid`), 12],
    ['as long as one may be', pointer + '\n'.repeat(4096 - pointer.length), 12],
  ])('%s names a file', (_, text, size) => {
    expect(lfsPointer(Buffer.from(text))).toEqual({ digest, size });
  });

  // Each row breaks one rule: `\r` stays on the version line, the byte order mark is kept when
  // decoding, and 9007199254740992 is one above the largest safe integer.
  test.each([
    ['with line ends of Windows', pointer.replaceAll('\n', '\r\n')],
    ['behind a byte order mark', `\ufeff${pointer}`],
    ['of another version', pointer.replace('v1', 'v2')],
    ['with a digest in capitals', pointer.replace('abcdef', 'ABCDEF')],
    ['whose size has leading zeros', pointer.replace('size 12', 'size 012')],
    ['whose size no number can hold', pointer.replace('size 12', 'size 9007199254740992')],
    ['without a size', pointer.replace('size', 'length')],
    ['longer than one may be', pointer + '\n'.repeat(4097 - pointer.length)],
    ['that is empty', ''],
  ])('%s is a file like any other', (_, text) => {
    expect(lfsPointer(Buffer.from(text))).toBeNull();
  });
});
