/** Long texts for services that take short ones: they are cut, spoken in pieces, and joined into one sound. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { pause } from '../../base/pause.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { joinSounds } from './wav.ts';

/** Speaks a part of the text. `stop` ends the request. */
type SpeakPiece = (piece: string, stop: AbortSignal) => Promise<ArrayBuffer>;

/** The first sound waits for all pieces, so they are made side by side, but within a service's rate limit. */
const AT_ONCE = 4;
const RETRY_PAUSE_MS = 2000;
/** Some 40 minutes of speech. Only a model stuck in a loop writes more, and each piece costs money. */
const LONGEST_SPEECH = 10_000;

/** Speaks a long text as one sound. After a stop or a failure, nothing more is asked for. */
export async function speakInPieces(
  text: string,
  longest: number,
  signal: AbortSignal | null | undefined,
  speak: SpeakPiece,
): Promise<ArrayBuffer> {
  if (text.length > LONGEST_SPEECH) throw new ClientApiError('BAD_REQUEST', '这条回复太长，没有朗读。');
  const failure = new AbortController();
  const stop = AbortSignal.any(signal ? [signal, failure.signal] : [failure.signal]);
  const sounds: ArrayBuffer[] = [];
  const waiting = cutForSpeech(text, longest).entries();
  const speakWaiting = async () => {
    for (const [at, piece] of waiting) sounds[at] = await speakStubbornly(piece, stop, speak);
  };
  try {
    await Promise.all(Array.from({ length: AT_ONCE }, speakWaiting));
  } catch (error) {
    failure.abort();
    throw error;
  }
  return joinSounds(sounds);
}

/** Asks once more after a refusal that may pass, as it would cost the other pieces, too. */
async function speakStubbornly(piece: string, stop: AbortSignal, speak: SpeakPiece): Promise<ArrayBuffer> {
  try {
    return await speak(piece, stop);
  } catch (error) {
    const { status = 0, code } = error as Partial<ClientApiError>;
    const mayPass = status === 429 || status >= 500 || code === 'RATE_LIMITED';
    if (!mayPass) throw error;
    await unlessStopped(stop, () => pause(RETRY_PAUSE_MS));
    return speak(piece, stop);
  }
}

/** Where a text may be cut, best places first: after a sentence, a clause, a word. Closing quotes stay with their words. */
const CUTS = [
  /(?<=(?:[。！？!?\n]|\.(?=\s))[”’」』）]{0,3})(?![”’」』）。！？!?\n])/,
  /(?<=(?:[，、；：…—]|[,;:](?=\s))[”’」』）]{0,3})(?![”’」』）…—])/,
  /(?<=\s)/,
];

/** How services count: a Chinese character as two. All others but ASCII may count so, too. */
const lengthOf = (text: string) => text.length + (text.match(/[^\0-\x7F]/g)?.length ?? 0);

/** Cuts a text into as few pieces as possible, of about the same length, since the longest takes longest to speak. */
export function cutForSpeech(text: string, longest: number): string[] {
  const parts = partsWithin(longest, text);
  const count = join(parts, longest).length;
  let limit = Math.ceil(lengthOf(text) / count);
  while (limit < longest && join(parts, limit).length > count) limit += 10;
  return join(parts, Math.min(limit, longest));
}

/** The text's sentences. One that is too long comes in clauses, and so on. */
function partsWithin(longest: number, text: string, [cut, ...finerCuts] = CUTS): string[] {
  if (lengthOf(text) <= longest) return [text];
  if (cut) return text.split(cut).flatMap((part) => partsWithin(longest, part, finerCuts));
  // What the user sees as one character may consist of several.
  return Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment);
}

/** Joins neighbouring parts up to a length. */
function join(parts: readonly string[], longest: number): string[] {
  const pieces: string[] = [];
  let left = 0;
  for (const part of parts) {
    const length = lengthOf(part);
    if (pieces.length > 0 && length <= left) pieces[pieces.length - 1] += part;
    else {
      pieces.push(part);
      left = longest;
    }
    left -= length;
  }
  return pieces;
}
