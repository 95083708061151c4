import { ClientApiError } from '../errors/client-api-error.ts';

/** Reads a body to its end. `onPiece` gets the length of each piece. */
export async function readStream(reply: Response, onPiece: (length: number) => void): Promise<Blob> {
  const reader = (reply.body ?? new Blob().stream()).getReader();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return new Blob(pieces);
    onPiece(value.length);
    pieces.push(value);
  }
}

/** A JSON document that others have written. One that is too long isn't read to its end. */
export async function readJsonStream(reply: Response, maxBytes: number, tooLong: string): Promise<unknown> {
  let got = 0;
  const document = await readStream(reply, (length) => {
    got += length;
    if (got > maxBytes) throw new Error(tooLong);
  });
  return JSON.parse(await document.text());
}

/** The largest body: more than any real reply, even one with audio or pictures. */
const MAX_BYTES = 64 * 1024 * 1024;

/**
 * Thrown when no data came within the time-out. `toClientApiError` recognises it by the word "timeout" in its message.
 */
export class StreamIdleTimeout extends Error {
  override readonly name = 'StreamIdleTimeout';

  constructor(idleTimeoutMs: number) {
    super(`流式读取超时（timeout）：${Math.round(idleTimeoutMs / 1000)} 秒没有收到新数据，连接已断开。`);
  }
}

export type ByteReader = ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>;

/** The next piece of a body. The time-out applies to each gap, not to the whole reply; 0 means none. */
async function readChunkWithIdleTimeout(reader: ByteReader, idleTimeoutMs: number) {
  if (!(idleTimeoutMs > 0)) return reader.read();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, fail) => {
    timer = setTimeout(() => {
      // Fail first: a cancelled read ends like a complete stream.
      fail(new StreamIdleTimeout(idleTimeoutMs));
      reader.cancel().catch(() => {});
    }, idleTimeoutMs);
  });
  try {
    return await Promise.race([reader.read(), timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** The pieces of a body. Throws when it is endless, before it fills the memory. */
export async function* readPieces(reader: ByteReader, idleTimeoutMs: number) {
  for (let size = 0; ;) {
    const { done, value } = await readChunkWithIdleTimeout(reader, idleTimeoutMs);
    if (done) return;
    size += value.length;
    if (size > MAX_BYTES) {
      reader.cancel().catch(() => {});
      throw new ClientApiError(
        'REQUEST_FAILED',
        '服务商的回复没完没了，已停止接收。请检查 Base URL 和模型名，或换一个服务商。',
      );
    }
    yield value;
  }
}
