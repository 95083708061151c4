/** Tells Japanese from Chinese. */

const KANA = /[\u3040-\u30ff]/;
const IDEOGRAPHS = /[\u3400-\u9fff]/g;

/**
 * Words such as 我, 很, 的 and 了, which make a sentence Chinese though Japanese has their characters. They aren't meant in
 * Japanese words such as 我慢, 良好, 目的地, 完了, 不在 and 是非.
 */
const CHINESE_WORDS =
  /[很也吃气]|我(?!慢)|(?<!良)好(?!\p{L})|的(?!\p{L})|(?<![完終])了(?!解|承)|(?<!\p{L})在|就在|是(?!非)/u;

/** The longest answer that consists of ideographs alone, such as 絶対大丈夫. A Japanese sentence needs kana. */
const LONGEST_WORDS = 6;

export const hasKana = (text: string): boolean => KANA.test(text);

/**
 * Whether a text that should be Japanese is. Without kana, as in 大丈夫, it is if it has no Chinese characters or words.
 * Nothing tells a short answer that both languages share, such as 了解 or 不要; it counts as Japanese.
 */
export function isJapanese(text: string): boolean {
  if (hasKana(text)) return true;
  const ideographs = text.match(IDEOGRAPHS) ?? [];
  const phrases = text.split(/[^\p{L}\p{N}]+/u);
  return (
    ideographs.length > 0 &&
    phrases.every((phrase) => phrase.length <= LONGEST_WORDS) &&
    !CHINESE_WORDS.test(text) &&
    ideographs.every((character) => (usedInJapan ??= readCharacters()).has(character))
  );
}

let usedInJapan: Set<string> | undefined;

/** The ideographs of Japan's oldest character set, which has none of the simplified ones. They fill these rows. */
function readCharacters(): Set<string> {
  const codes: number[] = [];
  for (let row = 0xb0; row <= 0xf4; row += 1) for (let cell = 0xa1; cell <= 0xfe; cell += 1) codes.push(row, cell);
  return new Set(new TextDecoder('euc-jp').decode(Uint8Array.from(codes)));
}
