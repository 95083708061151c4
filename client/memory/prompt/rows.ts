/** Memories as rows of a prompt. */
import { cleanMemoryPromptText } from '../entries.ts';

const DATE_CHARS = 40;

/** The text of an entry in a prompt, cut to `chars`; empty when it says nothing. `place` is its place in its section. */
export type RowOf<T> = (entry: T, chars: number, place: number) => string;

export const numbered: RowOf<string> = (text, chars, place) => {
  const line = harmless(text, chars);
  return line && `${place + 1}. ${line}`;
};

export const datedOr =
  (undated: string): RowOf<{ date: string; content: string }> =>
  ({ date, content }, chars) => {
    const line = harmless(content, chars);
    // A "#" before the date would make the row a heading.
    const day = harmless(date, DATE_CHARS).replace(/^[#\s]+/, '');
    return line && `${day || undated}: ${line}`;
  };

/** Keeps a memory from closing the tag in which the prompt encloses all of them. */
const harmless = (text: string, chars: number) =>
  cleanMemoryPromptText(text, chars).replace(/<(?=[\s/]*reference_memory)/gi, '＜');
