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
