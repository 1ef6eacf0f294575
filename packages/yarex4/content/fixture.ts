/*
 * Opens a `Content` over a newly initialised work tree and derives from plain text the identity,
 * kept path and LFS pointer that tests compare with.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Content } from '#yarex4/content';
import { hexOf, identityOfBytes } from '#yarex4/file-identity';
import { WorkTree } from '#yarex4/git/fixture';

export async function openContent() {
  const { tree, git } = await WorkTree.init();
  const content = new Content({ directory: tree.directory, git });
  const read = (name: string) => readFile(join(tree.directory, name), 'utf8');
  return { tree, git, content, read };
}

export const identityOf = (text: string) => identityOfBytes(Buffer.from(text));

export const keptPath = (text: string) =>
  `.sylvent/state/content/${hexOf(identityOf(text).digest)}`;

/**
 * The digest goes in whole, not through `hexOf`, because an `oid` line names its hash algorithm
 * too.
 */
export function pointerTo(text: string): string {
  const { digest, size } = identityOf(text);
  return `version https://git-lfs.github.com/spec/v1\noid ${digest}\nsize ${size}\n`;
}
