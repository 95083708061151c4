/** The words of a command line, as a shell would pass them on. Null when a quotation mark has no partner. */
export function wordsOf(line: string): string[] | null {
  const words: string[] = [];
  let word: string | null = null;
  let quote = '';
  for (let at = 0; at < line.length; at++) {
    const character = line[at]!;
    if (character === quote) quote = '';
    else if (quote) {
      // In double marks, a backslash keeps another one from closing them.
      if (quote === '"' && line.startsWith('\\"', at)) at++;
      word += line[at]!;
    } else if (/["']/.test(character)) {
      quote = character;
      word ??= '';
    } else if (/\S/.test(character)) word = (word ?? '') + character;
    else {
      if (word !== null) words.push(word);
      word = null;
    }
  }
  if (word !== null) words.push(word);
  return quote ? null : words;
}
