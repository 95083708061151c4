/** Emphasis, code and links within a line. All input is escaped, but only once it is known where an address ends. */

export function escapeMarkdownText(text: unknown): string {
  return String(text ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

// Repetitions are bounded against catastrophic backtracking.
const CODE_SPAN = /`([^`]+)`/g;
// An address may hold brackets of its own, as in "…/雾港_(城市)". It ends where the next one begins: many beginnings in
// a row would each be read to the last one's end.
const LINK_PIECE = /([^\]]*)(?:\](?:\(((?:\([^()\s\0]{0,200}\)|(?!\]\()[^)\s\0]){1,2048})\))?|$)/g;
// Chinese text has no space after a URL, and punctuation at its end belongs to the sentence.
const NO_ADDRESS = '\\s<>")\\]\\0，。；：！？、（）「」『』《》〈〉【】“”‘’…—';
const BRACKETS = `\\([^(${NO_ADDRESS}]*\\)|\\[[^[${NO_ADDRESS}]*\\]`;
// Behind "www.baidu.com", a Chinese letter goes on with the sentence. A part of a host may be Chinese as a whole, as in
// "www.例子.中国".
const CHINESE = '\\u2e80-\\uffff';
const HOST = `(?:\\[[^[${NO_ADDRESS}]*\\]|(?!(?<=[^/.${CHINESE}])[${CHINESE}])[^/?#(${NO_ADDRESS}])+`;
export const WEB_ADDRESS = `https?:\\/\\/${HOST}(?:[/?#](?:${BRACKETS}|[^${NO_ADDRESS}])*)?(?<![*~.,;:!?&'])`;
/** Chinese has no blank before an address, either. */
const BARE_ADDRESS = new RegExp(`\\b(${WEB_ADDRESS})`, 'g');

const SAFE_ADDRESS = /^(https?:|mailto:|#)/i;

const link = (address: string, markup = escapeMarkdownText(address)) =>
  `<a href="${escapeMarkdownText(address)}" target="_blank" rel="noopener noreferrer">${markup}</a>`;

/** A text without markdown, in which only addresses are links. */
export const renderPlain = (text: string): string =>
  text
    .split(BARE_ADDRESS)
    .map((piece, at) => (at % 2 ? link(piece) : escapeMarkdownText(piece)))
    .join('');

export function renderInline(text: unknown): string {
  /** Finished HTML that later steps must not change. `\0index\0` is its placeholder. */
  const finished: string[] = [];
  const protect = (markup: string) => `\0${finished.push(markup) - 1}\0`;

  const marked = String(text ?? '')
    .replaceAll('\0', '')
    .replace(CODE_SPAN, (_, code: string) => protect(`<code>${escapeMarkdownText(code)}</code>`))
    .replace(LINK_PIECE, (piece: string, before: string, address?: string) => {
      const start = before.indexOf('[');
      const label = before.slice(start + 1);
      if (!address || start < 0 || !label) return piece;
      return before.slice(0, start) + (SAFE_ADDRESS.test(address) ? protect(link(address, emphasise(label))) : label);
    })
    .replace(BARE_ADDRESS, (address) => protect(link(address)));
  return restore(emphasise(marked), finished);
}

/** Puts the finished HTML back in place of its placeholders. Recursive, since a link may contain code. */
function restore(markup: string, finished: readonly string[]): string {
  return markup.replace(/\0(\d+)\0/g, (_, index: string) => restore(finished[Number(index)]!, finished));
}

// Stars between digits multiply, as in "3*12" and "2**10".
const PRODUCT = '(?<=\\d)\\*{1,2}(?=\\d)';
/** Words between two marks. A mark with a blank on its inner side is none: "好呀~~ 走吧~~" is a drawn-out voice. */
const between = (mark: string, words: string) => new RegExp(`${mark}(?!\\s)(${words}+)(?<!\\s)${mark}`, 'g');
const STARRED = `(?:[^*]|${PRODUCT})`;
const DOUBLE_STARS = between(`(?!${PRODUCT})\\*\\*`, STARRED);
const SINGLE_STARS = between(`(?!${PRODUCT})(?<!\\*)\\*`, STARRED);
const UNDERSCORES = between('__', '[^_]');
const TILDES = between('~~', '[^~]');

function emphasise(text: string): string {
  return escapeMarkdownText(text)
    .replace(DOUBLE_STARS, '<strong>$1</strong>')
    .replace(UNDERSCORES, '<strong>$1</strong>')
    .replace(SINGLE_STARS, '<em>$1</em>')
    .replace(TILDES, '<del>$1</del>');
}
