import { inSlices, nextTask } from './in-slices.ts';
import { cutText } from './text.ts';

/** The number of characters in each piece of a long text. */
const LONG = 100_000;

/**
 * A text as the body of a request. `fetch` encodes a text at once, which holds up the page if it is a minute of speech
 * or a long conversation, but takes a blob as it is.
 */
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
