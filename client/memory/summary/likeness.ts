/**
 * Tells whether two texts are about the same matter, by their pairs of characters: Chinese has no blanks between words.
 */

export const pairsOf = (text: string): ReadonlySet<string> =>
  new Set(Array.from({ length: Math.max(0, text.length - 1) }, (_, at) => text.slice(at, at + 2)));

/** The share of the shorter text's pairs that the longer one has too, from 0 to 1; 1 if a text has no pairs. */
export function likeness(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  const [few, many] = one.size < other.size ? [one, other] : [other, one];
  if (few.size === 0) return 1;
  let shared = 0;
  for (const pair of few) if (many.has(pair)) shared += 1;
  return shared / few.size;
}

/** Gives the pairs of a text that no other of the texts has: "用户喜欢" doesn't tell what the user likes. */
export function ownPairs(texts: readonly string[]): (text: string) => ReadonlySet<string> {
  const [known, shared] = [new Set<string>(), new Set<string>()];
  for (const text of texts) for (const pair of pairsOf(text)) (known.has(pair) ? shared : known).add(pair);
  return (text) => new Set([...pairsOf(text)].filter((pair) => !shared.has(pair)));
}
