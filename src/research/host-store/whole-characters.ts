/**
 * Half a surrogate pair, as a careless cut leaves it behind, would keep a whole turn from being
 * stored: it becomes the replacement character.
 */
export function withWholeCharacters<Value>(value: Value): Value {
  const text = JSON.stringify(value); // writes such halves, and only them, as escapes
  if (!/\\ud[89a-f]/.test(text)) return value;
  return JSON.parse(text, (_, member) =>
    typeof member === 'string' ? member.toWellFormed() : member,
  );
}
