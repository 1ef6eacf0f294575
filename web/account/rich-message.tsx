import type { ReactNode } from 'react';
import { formatMessage, type MessageValues } from '#messages/format-message';

export interface RichParts {
  /** What becomes of `<name>…</name>`; without an entry only the words between them stay. */
  readonly tags: { readonly [name: string]: (words: ReactNode) => ReactNode };
  readonly values?: MessageValues;
}

/** The tags are found before the values are put in, so that no value can bring one. */
export function formatRichMessage(text: string, parts: RichParts): ReactNode {
  const [, before = '', name, inside = '', after = ''] =
    /^(.*?)<(\w+)>(.*?)<\/\2>(.*)$/s.exec(text) ?? [];
  if (!name) return formatMessage(text, parts.values);
  const words = formatRichMessage(inside, parts);
  const wrap = parts.tags[name];
  return (
    <>
      {formatMessage(before, parts.values)}
      {wrap ? wrap(words) : words}
      {formatRichMessage(after, parts)}
    </>
  );
}
