/** How well a document answers the query. */
export interface RerankScore {
  /** The document's place in the caller's list. */
  index: number;
  relevanceScore: number;
}

/** Equal scores keep their order. */
export function bestFirst(scores: RerankScore[]): RerankScore[] {
  return scores.toSorted((a, b) => b.relevanceScore - a.relevanceScore);
}

/** Scores each document by the share of the query's words that it holds; an ideograph counts as a word. */
export function lexicalRerankScores(query: string, documents: string[]): RerankScore[] {
  const asked = words(query);
  const scores = documents.map((document, index) => {
    const held = new Set(words(document));
    const shared = asked.filter((word) => held.has(word)).length;
    return { index, relevanceScore: shared / (asked.length || 1) };
  });
  return bestFirst(scores);
}

function words(text: string): string[] {
  return text.toLowerCase().match(/[a-z\d_]+|[\u4E00-\u9FFF]/g) ?? [];
}
