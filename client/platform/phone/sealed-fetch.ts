/** The page's requests to the server inside the phone app, which nobody else can read or answer. */
import { NONCE, openSeal, PROOF_HEADER, randomName, RUN_HEADER, type Seal } from '../../../common/sealed-requests.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';

/** The longest wait for a server to prove itself. */
const PROOF_MS = 10_000;

/** Whoever answers may be another app, so nothing is kept of that, and no redirect is followed. */
const UNTRUSTED = { cache: 'no-store', credentials: 'omit', redirect: 'error' } as const;

/**
 * Makes the `fetch` for the server inside the app. It sends nothing before the server has proven itself, and rejects when
 * an answer isn't that server's. `readKey` gives the app's key, empty if it can't be read.
 */
export function sealedFetch(send: typeof fetch, readKey: () => Promise<string>): typeof fetch {
  let known: { origin: string; seal: Promise<Seal> } | undefined;

  /** Lets a server prove that it is the app's. Rejects when it isn't. */
  async function meet(origin: string): Promise<Seal> {
    const key = await readKey();
    // Anybody could prove to have an empty key.
    if (!key) throw new TypeError('The key of the server inside the app can’t be read');
    const nonce = randomName();
    const reply = await send(`${origin}/?${NONCE}=${nonce}`, { ...UNTRUSTED, signal: AbortSignal.timeout(PROOF_MS) });
    const seal = openSeal(key, reply.headers.get(RUN_HEADER) ?? '', Number(new URL(origin).port));
    if (await isProven(reply, seal, nonce)) return seal;
    throw new TypeError('Another program listens in place of the server inside the app');
  }

  /** Sends a request to the server at its address. Null when somebody else has answered. */
  async function exchange(request: Request, body: Uint8Array<ArrayBuffer> | Blob): Promise<Response | null> {
    const { method, headers, signal, keepalive, url } = request;
    signal.throwIfAborted();
    const { origin, pathname, search } = new URL(url);
    if (known?.origin !== origin) known = { origin, seal: meet(origin) };
    const server = known;
    let isItself = false;
    try {
      const seal = await unlessStopped(signal, () => server.seal);
      const nonce = randomName();
      const sealed = await seal.seal(nonce, { method, route: pathname + search, headers: [...headers] }, body);
      const post = { ...UNTRUSTED, method: 'POST', body: sealed, signal, keepalive };
      const reply = await send(`${origin}/?${NONCE}=${nonce}`, post);
      isItself = await isProven(reply, seal, nonce);
      return isItself ? reply : null;
    } catch (error) {
      // Callers tell a time-out from a stop.
      signal.throwIfAborted();
      throw error;
    } finally {
      // After any failure, the server has to prove itself anew.
      if (!isItself && known === server) known = undefined;
    }
  }

  return async (input, options) => {
    const request = new Request(input, options);
    const body = options?.body instanceof Blob ? options.body : new Uint8Array(await request.arrayBuffer());
    // The server may have started anew at the same port.
    const reply = (await exchange(request, body)) ?? (await exchange(request, body));
    if (!reply) throw new TypeError('Another program answers in place of the server inside the app');
    return reply;
  };
}

async function isProven(reply: Response, seal: Seal, nonce: string): Promise<boolean> {
  if (reply.headers.get(PROOF_HEADER) === (await seal.proof(nonce))) return true;
  // It may be endless.
  void reply.body?.cancel();
  return false;
}
