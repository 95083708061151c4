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
