/**
 * Pictures that stand in a text as data URLs, as some services answer. Nobody can read their letters, and 200,000 of them
 * would be shown, spoken, and sent again with each message.
 */
import { CODE, meantIn } from './quoted.ts';

/** What the persona's words have in place of a picture, or of several in a row. */
export const PICTURE_NOTE = '（有图片，但这里显示不了）';

/** No model writes or copies so many letters itself, so a longer picture comes from its service. */
const MOST_LETTERS = 30_000;
const SHORTENED = '…';
const ADDRESS = String.raw`data:image\/[\w.+-]{1,20};base64,`;
const BEGINNING = new RegExp(ADDRESS, 'i');
const LONGEST_BEGINNING = 'data:image/;base64,'.length + 20;

/** Takes a text in pieces, and returns of each what may go on: all but the letters of long pictures. */
export class PictureFilter {
  /** The last characters, with which a picture may begin. */
  #end = '';
  /** The letters of a picture until it is clear whether they are too many; null outside of one. */
  #letters: string | null = null;

  take(piece: string): string {
    let passed = '';
    for (let rest = piece; rest;) {
      if (this.#letters === null) {
        const text = this.#end + rest;
        const begun = BEGINNING.exec(text);
        const to = begun ? begun.index + begun[0].length : text.length;
        passed += text.slice(this.#end.length, to);
        rest = text.slice(to);
        this.#end = begun ? '' : text.slice(-LONGEST_BEGINNING);
        if (begun) this.#letters = '';
      } else {
        const length = rest.search(/[^a-z\d+/=]/i);
        // What is too long by now needs no more letters: a service may send them by the million, each in a piece.
        if (this.#letters.length <= MOST_LETTERS) this.#letters += length < 0 ? rest : rest.slice(0, length);
        if (length < 0) break;
        passed += this.finish();
        rest = rest.slice(length);
      }
    }
    return passed;
  }

  /** What is left at the end of the text. */
  finish(): string {
    const letters = this.#letters ?? '';
    this.#letters = null;
    return letters.length > MOST_LETTERS ? SHORTENED : letters;
  }
}

/** A text without the letters of long pictures. */
export function withShortPictures(text: string): string {
  if (text.length <= MOST_LETTERS) return text;
  const filter = new PictureFilter();
  return filter.take(text) + filter.finish();
}

/** How short a picture may be where nothing but its address says that it is one. */
const FEWEST_LETTERS = 200;

const PICTURES = [
  // ![image](data:image/png;base64,…), also while it is arriving
  String.raw`!?\[[^[\]\n]{0,300}\]\(\s*<?data:image\/(?:[^()\n]|\([^()\n]*\))*(?:\)|$)`,
  String.raw`<img\b[^<>]{0,300}?\bsrc\s*=\s*["']?data:image\/[^<>]*(?:>|$)`,
  String.raw`${ADDRESS}(?:${SHORTENED}|[a-z\d+/]{${FEWEST_LETTERS},}={0,2})`,
  PICTURE_NOTE,
].join('|');
const MARKUP = new RegExp(`${CODE}|(?:${PICTURES})(?:\\s*(?:${PICTURES}))*`, 'gi');

/** The persona's words with a note in place of her pictures. */
export function withPictureNotes(text: string): string {
  if (!text.includes('data:image/') && !text.includes(PICTURE_NOTE)) return text;
  const short = withShortPictures(text);
  let noted = '';
  let from = 0;
  for (const { 0: pictures, index } of meantIn(short, MARKUP)) {
    noted += short.slice(from, index) + PICTURE_NOTE;
    from = index + pictures.length;
  }
  return noted + short.slice(from);
}

/** A stored message without the letters of the persona's pictures, which earlier versions have kept. */
export function withReadableWords<Message extends { role?: string; hidden?: boolean; text: string }>(
  message: Message,
): Message {
  if (message.role === 'ai' && !message.hidden) message.text = withPictureNotes(message.text);
  return message;
}

/** What may turn out to be a picture with the next characters: its markup, or the beginning of its address. */
const UNFINISHED =
  /(?:!(?:\[[^[\]\n]{0,300}(?:\](?:\([^()\n]{0,14})?)?)?|<img\b[^<>]*|d(?:at?|ata(?::[\w/.+;,=-]{0,250})?)?)$/i;

/** Like `withPictureNotes`, for words that are still arriving: nothing of a picture shows before its note. */
export const withPictureNotesSoFar = (text: string): string => withPictureNotes(text).replace(UNFINISHED, '');
