/**
 * How the phone app's page and the server inside the app speak, so that no other app can join in.
 *
 * Once the server has ended, any app can take its port, and the page learns of that too late. So it never relies on who
 * listens there. With the app's key, which never travels, it encrypts each request for one run of the server at one port,
 * and an answer counts only with a proof that its sender has the key, too. Whatever another app hears is for a server that
 * has ended: a living one keeps its port.
 */

/** The parameter of the address that tells requests apart. Without a body, such a request asks for the run. */
export const NONCE = 'nonce';
/** The headers of an answer: the server's run, which is a new one with each start, and the proof. */
export const RUN_HEADER = 'x-ostrel-run';
export const PROOF_HEADER = 'x-ostrel-proof';

/** What a sealed request begins with, as a line of JSON. Its body follows. */
interface RequestHead {
  method: string;
  /** Path and query. */
  route: string;
  headers: [name: string, value: string][];
}

/** Requests are encrypted in pieces, so that a backup is never in memory as a whole. */
const PIECE_BYTES = 1024 * 1024;
/** What encryption adds to each piece. */
const TAG_BYTES = 16;

export const randomName = () => toHex(crypto.getRandomValues(new Uint8Array(16)));

export type Seal = ReturnType<typeof openSeal>;

/** The secrets of one run of the server at a port. They differ for each request, which its `nonce` names. */
export function openSeal(appKey: string, run: string, port: number) {
  const key = crypto.subtle.importKey('raw', utf8(appKey), { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  // As JSON, no run or nonce can pass for another pair of them.
  const secretFor = async (use: 'proof' | 'request', nonce: string) =>
    crypto.subtle.sign('HMAC', await key, utf8(JSON.stringify([use, run, port, nonce])));

  async function cipher(nonce: string) {
    const secret = await crypto.subtle.importKey('raw', await secretFor('request', nonce), 'AES-GCM', false, [
      'encrypt',
      'decrypt',
    ]);
    // A secret serves one request, so the pieces' numbers are enough.
    const numbered = (piece: number) => ({ name: 'AES-GCM', iv: new Uint32Array([piece, 0, 0]) });
    return {
      encrypt: (piece: number, plain: BufferSource) => crypto.subtle.encrypt(numbered(piece), secret, plain),
      decrypt: (piece: number, sealed: BufferSource) => crypto.subtle.decrypt(numbered(piece), secret, sealed),
    };
  }

  return {
    /** Shows that its sender has the app's key, and means this request. */
    proof: async (nonce: string) => toHex(new Uint8Array(await secretFor('proof', nonce))),

    /** Encrypts a request. */
    async seal(nonce: string, head: RequestHead, body: Uint8Array<ArrayBuffer> | Blob): Promise<BodyInit> {
      const { encrypt } = await cipher(nonce);
      const start = utf8(`${JSON.stringify(head)}\n`);
      // Blobs take a few milliseconds, so short requests do without.
      if (!(body instanceof Blob) && start.length + body.length <= PIECE_BYTES) {
        const plain = new Uint8Array(start.length + body.length);
        plain.set(start);
        plain.set(body, start.length);
        return encrypt(0, plain);
      }
      const plain = new Blob([start, body]);
      const pieces: Blob[] = [];
      for (let at = 0; at < plain.size; at += PIECE_BYTES) {
        const piece = await plain.slice(at, at + PIECE_BYTES).arrayBuffer();
        pieces.push(new Blob([await encrypt(pieces.length, piece)]));
      }
      return new Blob(pieces);
    },

    /** Rejects when the request isn't for this run and port, or not from the app's page. */
    async unseal(nonce: string, sealed: AsyncIterable<Uint8Array>) {
      const { decrypt } = await cipher(nonce);
      const pieces = inPieces(sealed);
      let count = 0;
      async function next() {
        const { value } = await pieces.next();
        return value && new Uint8Array(await decrypt(count++, value));
      }
      const first = (await next()) ?? new Uint8Array();
      const end = first.indexOf(LINE_END);
      const head: RequestHead = JSON.parse(new TextDecoder().decode(first.subarray(0, end)));
      async function* body() {
        if (end + 1 < first.length) yield first.subarray(end + 1);
        for (let piece = await next(); piece; piece = await next()) yield piece;
      }
      return { head, body: body() };
    },
  };
}

const LINE_END = '\n'.charCodeAt(0);

/** Joins what arrives to the pieces that were encrypted. */
async function* inPieces(sealed: AsyncIterable<Uint8Array>) {
  const piece = new Uint8Array(PIECE_BYTES + TAG_BYTES);
  let size = 0;
  for await (let rest of sealed) {
    while (rest.length > 0) {
      const part = rest.subarray(0, piece.length - size);
      piece.set(part, size);
      size += part.length;
      rest = rest.subarray(part.length);
      if (size < piece.length) continue;
      yield piece;
      size = 0;
    }
  }
  if (size > 0) yield piece.subarray(0, size);
}

const utf8 = (text: string) => new TextEncoder().encode(text);

const toHex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
