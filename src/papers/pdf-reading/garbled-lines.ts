/** Counts the lines that a font without a character map has turned into other letters. */
export function countGarbledLines(text: string): number {
  return text.split('\n').filter(isGarbled).length;
}

/** Such letters come out as runs of capitals: a heading in capitals has common words as well. */
function isGarbled(line: string): boolean {
  if (line.split('\ufffd').length > 3) return true;
  const words = line.match(/[A-Za-z]{2,}/g) ?? [];
  return words.length >= 3 && !/[a-z]/.test(line) && !words.some((word) => commonWords.has(word));
}

const commonWords = new Set('THE AND OF TO IN IS FOR WITH ON ARE THIS THAT BY'.split(' '));
