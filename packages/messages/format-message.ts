export type MessageValues = Readonly<Record<string, string | number | null | undefined>>;

/**
 * Puts values into a text. `{name}` stands for a value, `{name, plural, one {# card} other {# cards}}`
 * for one of two wordings; everything else, quotes and `<` included, is meant as it stands.
 */
export function formatMessage(text: string, values: MessageValues = {}): string {
  return text.replace(messageArgument, (_, name, one, other) => {
    const value = String(values[name] ?? '');
    if (other === undefined) return value;
    return (value === '1' ? one : other).replaceAll('#', () => value);
  });
}

export const messageArgument = /\{(\w+)(?:, plural, one \{([^{}]*)\} other \{([^{}]*)\})?\}/g;
