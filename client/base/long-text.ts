/**
 * For requests that carry a minute of speech, a picture or a long conversation. Whoever works on such a text as a whole
 * does it in a task of its own, or the page would stop for a tenth of a second.
 */
import { inSlices, nextTask } from './in-slices.ts';
import { cutText } from './text.ts';

/** In characters. */
const LONG = 100_000;

/** Has just written the text, and goes on with it. */
export async function pauseAfter(text: string | undefined) {
  if (text && text.length > LONG) await nextTask();
}

/** `fetch` copies a text at once, but takes a blob as it is. */
export async function asRequestBody(text: string): Promise<string | Blob> {
  if (text.length <= LONG) return text;
  await nextTask();
  const pieces: Blob[] = [];
  for await (const piece of inSlices(cutUp(text))) pieces.push(new Blob([piece]));
  return new Blob(pieces);
}

function* cutUp(text: string) {
  for (let at = 0; at < text.length;) {
    const piece = cutText(text.slice(at), LONG);
    yield piece;
    at += piece.length;
  }
}
