import { ClientApiError } from '../errors/client-api-error.ts';

/** More than any reply has, sounds and pictures included. */
const MAX_BYTES = 64 * 1024 * 1024;

/** Nothing arrived for too long. The word "timeout" in its text is how the shared error conversion knows it. */
export class StreamIdleTimeout extends Error {
  override readonly name = 'StreamIdleTimeout';

  constructor(idleTimeoutMs: number) {
    super(`流式读取超时（timeout）：${Math.round(idleTimeoutMs / 1000)} 秒没有收到新数据，连接已断开。`);
  }
}

/** Reads a reply's body piece by piece. */
export type ByteReader = ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>;

/**
 * The next piece of a body. The time-out bounds one gap, never the whole reply, so that a
 * long reply that keeps flowing is not cut; without a positive one the wait is unbounded.
 */
export async function readChunkWithIdleTimeout(reader: ByteReader, idleTimeoutMs: number) {
  if (!(idleTimeoutMs > 0)) return reader.read();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const silence = new Promise<never>((_, fail) => {
    timer = setTimeout(() => {
      // In this order: a cancelled read ends as if the stream were complete.
      fail(new StreamIdleTimeout(idleTimeoutMs));
      reader.cancel().catch(() => {});
    }, idleTimeoutMs);
  });
  try {
    return await Promise.race([reader.read(), silence]);
  } finally {
    clearTimeout(timer);
  }
}

/** A body piece by piece. One that never ends is given up before it fills the memory. */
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
