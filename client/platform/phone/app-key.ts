/** The key by which the server inside the app knows the app's own page. */
import { APP_FOLDERS, APP_KEY_FILE, APP_KEY_HEADER } from '../../../common/protocol/server.ts';
import { openAppData } from './app-data.ts';

/** Makes the `fetch` that asks the server: each request carries the key. It is for that server's address alone. */
export function withAppKey(send: typeof fetch): typeof fetch {
  let key: Promise<string> | undefined;

  return async (input, request) => {
    const isRequest = input instanceof Request;
    const sendWith = (value: string) => {
      const headers = new Headers(request?.headers ?? (isRequest ? input.headers : {}));
      headers.set(APP_KEY_HEADER, value);
      // Without cookies: the server has no login for this page.
      return send(input, { ...request, headers, credentials: 'omit' });
    };
    const known = await (key ??= readKey());
    const reply = await sendWith(known);
    // The body of a `Request` can be sent only once.
    if (reply.status !== 403 || isRequest) return reply;
    // The server may have made the key anew.
    key = readKey();
    const current = await key;
    return current === known ? reply : sendWith(current);
  };
}

/** Empty if there is none, or it can't be read. */
const readKey = () =>
  openAppData()
    .then((data) => data.readText(`${APP_FOLDERS.server}/${APP_KEY_FILE}`))
    .then((text) => text.trim())
    .catch(() => '');
