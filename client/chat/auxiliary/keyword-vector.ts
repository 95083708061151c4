const DIMENSIONS = 256;

/**
 * A vector made of a text's own words, without any request. The memory keeps such vectors:
 * whoever changes what counts as a word, or the hash, must also change the version of its index.
 */
export function chatKeywordVector(text: string): number[] {
  const vector: number[] = Array(DIMENSIONS).fill(0);
  for (const word of words(text.toLowerCase())) vector[fnv1a(word) % DIMENSIONS]! += 1;
  const length = Math.hypot(...vector);
  return length > 0 ? vector.map((count) => count / length) : vector;
}

/** Latin words whole; ideographs and kana in pairs, so that texts that differ in one character still share most of them. */
function words(text: string): string[] {
  const latin = text.match(/[a-z\d][a-z\d_-]*/g) ?? [];
  const runs = text.match(/[\u3400-\u4DBF\u4E00-\u9FFF\uF900-\uFAFF\u3040-\u30FF]+/g) ?? [];
  return [...latin, ...runs.flatMap(pairs)];
}

function pairs(run: string): string[] {
  if (run.length === 1) return [run];
  return Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
}

function fnv1a(text: string): number {
  let hash = 2_166_136_261;
  for (let at = 0; at < text.length; at += 1) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619);
  return hash >>> 0;
}
