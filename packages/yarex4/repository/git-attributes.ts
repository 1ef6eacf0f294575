import { failure } from '#base/failure';
import type { Git } from '#yarex4/git';

/** What git would do with these paths: one entry per path and attribute. */
export async function readAttributes(
  git: Git,
  { names, attributes }: { names: readonly string[]; attributes: readonly string[] },
): Promise<{ name: string; attribute: string; value: string }[]> {
  if (names.length === 0) return [];
  const fields = await Array.fromAsync(
    git.lines(['check-attr', '-z', '--stdin', ...attributes], {
      input: names.join('\0'),
      separator: '\0',
    }),
  );
  const found = [];
  for (let at = 0; at < fields.length; at += 3) {
    const [name = '', attribute = '', value = ''] = fields.slice(at, at + 3);
    found.push({ name, attribute, value });
  }
  return found;
}

/** Refuses paths of metadata whose bytes git would change, or merge in a way of its own. */
export async function assertMetadataAttributes(git: Git, names: readonly string[]): Promise<void> {
  const attributes = ['filter', 'merge'];
  for (const { name, attribute, value } of await readAttributes(git, { names, attributes })) {
    const harmless = attribute === 'filter' ? 'unset' : 'set';
    if (value !== harmless && value !== 'unspecified') {
      throw failure('E_FIELD', `研究元数据的 Git 属性不安全：${name} ${attribute}=${value}`);
    }
  }
}
