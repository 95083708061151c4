/*
 * Lets yauzl read a zip file through an open file handle, with one large piece kept in memory.
 * Both single reads and streams go through `#bytes`, which answers from that piece or reads a new
 * one. Nothing here closes the handle.
 */
import type { FileHandle } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { RandomAccessReader } from 'yauzl';

const PIECE_BYTES = 256 * 1024;

/**
 * Reads a zip file in large pieces. What it says of its files is asked for in tiny ones, and for tens of thousands of files,
 * waiting for each would take minutes.
 */
export class ZipReader extends RandomAccessReader {
  readonly #file: FileHandle;
  readonly #stopped: AbortSignal | undefined;
  #last = { start: 0, piece: Buffer.alloc(0) };

  constructor(file: FileHandle, stopped?: AbortSignal) {
    super();
    this.#file = file;
    this.#stopped = stopped;
  }

  override read(buffer: Buffer, offset: number, length: number, position: number, done: (error: Error | null) => void) {
    this.#bytes(position, length).then((bytes) => {
      bytes.copy(buffer, offset);
      done(null);
    }, done);
  }

  override createReadStream({ start, end }: { start: number; end: number }) {
    return Readable.from(this.#pieces(start, end), { objectMode: false });
  }

  async *#pieces(start: number, end: number) {
    // `end` is exclusive: 600 KiB come as pieces of 256, 256 and 88 KiB.
    for (let at = start; at < end; at += PIECE_BYTES) yield await this.#bytes(at, Math.min(PIECE_BYTES, end - at));
  }

  async #bytes(position: number, length: number): Promise<Buffer> {
    this.#stopped?.throwIfAborted();
    let { start, piece } = this.#last;
    // Bytes that lie partly outside the piece are read anew from `position`, not joined from two
    // pieces.
    if (position < start || position + length > start + piece.length) {
      const { buffer, bytesRead } = await this.#file.read(
        Buffer.allocUnsafe(Math.max(length, PIECE_BYTES)),
        0,
        null,
        position,
      );
      // Each miss gets a new buffer, so slices handed out earlier keep their bytes.
      [start, piece] = [position, buffer.subarray(0, bytesRead)];
      this.#last = { start, piece };
      // Near the end a short read is normal, and fails just when it doesn't cover `length`.
      if (bytesRead < length) throw new Error('the file has ended');
    }
    return piece.subarray(position - start, position - start + length);
  }
}
