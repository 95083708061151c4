/** Adds only what is new, so that the reader's place and selection stay. */
export function growText(words: Text, text: string) {
  if (text.startsWith(words.data)) words.appendData(text.slice(words.length));
  else words.data = text;
}
