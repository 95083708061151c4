import { readPieces, StreamIdleTimeout } from '../../base/stream/read-chunk.ts';
import { requestTimeout } from './fetch-with-timeout.ts';

/** The whole body. A provider that falls silent in the middle of it is a time-out, not an endless wait. */
export async function readBody(response: Response, idleTimeoutMs: number): Promise<Blob> {
  if (!response.body) return response.blob();
  const reader = response.body.getReader();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  try {
    for await (const piece of readPieces(reader, idleTimeoutMs)) pieces.push(piece);
    return new Blob(pieces);
  } catch (error) {
    throw error instanceof StreamIdleTimeout ? requestTimeout(idleTimeoutMs) : error;
  }
}
