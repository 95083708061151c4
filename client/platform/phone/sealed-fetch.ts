/** The page's requests to the server inside the phone app, which nobody else can read or answer. */
import { NONCE, openSeal, PROOF_HEADER, randomName, RUN_HEADER, type Seal } from '../../../common/sealed-requests.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';

/** The longest wait for a server to prove itself. */
const PROOF_MS = 10_000;

/** Whoever answers may be another app, so nothing is kept of that, and no redirect is followed. */
const UNTRUSTED = { cache: 'no-store', credentials: 'omit', redirect: 'error' } as const;

/**
 * Makes the `fetch` for the server inside the app. Each time, the server has to prove itself first: another app could have
 * taken its port, and keep a request waiting for as long as a slow answer may take. Rejects when an answer isn't that
 * server's. `readKey` gives the app's key, empty if it can't be read.
 */
export function sealedFetch(send: typeof fetch, readKey: () => Promise<string>): typeof fetch {
  let key = '';

  async function meet(origin: string): Promise<Seal> {
    key ||= await readKey();
    // Anybody could prove to have an empty key.
    if (!key) throw new TypeError('The key of the server inside the app can’t be read');
    const nonce = randomName();
    const reply = await send(`${origin}/?${NONCE}=${nonce}`, { ...UNTRUSTED, signal: AbortSignal.timeout(PROOF_MS) });
    const seal = openSeal(key, reply.headers.get(RUN_HEADER) ?? '', Number(new URL(origin).port));
    if (await isProven(reply, seal, nonce)) return seal;
    // The server may have a new one.
    key = '';
    throw new TypeError('Another program listens in place of the server inside the app');
  }

  return async (input, options) => {
    const request = new Request(input, options);
    const { method, headers, signal, keepalive, url } = request;
    const body = options?.body instanceof Blob ? options.body : new Uint8Array(await request.arrayBuffer());
    const { origin, pathname, search } = new URL(url);
    try {
      const seal = await unlessStopped(signal, () => meet(origin));
      const nonce = randomName();
      const sealed = await seal.seal(nonce, { method, route: pathname + search, headers: [...headers] }, body);
      const post = { ...UNTRUSTED, method: 'POST', body: sealed, signal, keepalive };
      const reply = await send(`${origin}/?${NONCE}=${nonce}`, post);
      if (await isProven(reply, seal, nonce)) return reply;
    } catch (error) {
      // Callers tell a time-out from a stop.
      signal.throwIfAborted();
      throw error;
    }
    throw new TypeError('Another program answers in place of the server inside the app');
  };
}

async function isProven(reply: Response, seal: Seal, nonce: string): Promise<boolean> {
  if (reply.headers.get(PROOF_HEADER) === (await seal.proof(nonce))) return true;
  // It may be endless.
  void reply.body?.cancel();
  return false;
}
