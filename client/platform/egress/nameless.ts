/**
 * Requests to strangers, such as the host of a plug-in store that the user has entered. With a page's requests to other
 * sites, browsers name the page's own address, which may be that of the user's computer. A worker from a data URL has
 * none.
 */

const SCRIPT = `onmessage = async ({ data: [url, options] }) => {
  try {
    const { status, headers, url: address, body } = await fetch(url, options);
    postMessage({ status, headers: [...headers], address, hasBody: body !== null });
    const reader = body?.getReader();
    for (let piece; reader && !(piece = await reader.read()).done; ) postMessage(piece.value);
    postMessage('end');
  } catch {
    postMessage('failure');
  }
}`;

type Told =
  | { status: number; headers: [string, string][]; address: string; hasBody: boolean }
  | Uint8Array<ArrayBuffer>
  | 'end'
  | 'failure';

/** `fetch` that doesn't tell other sites where this page is. */
export function fetchNameless(url: string, { signal, ...options }: RequestInit = {}): Promise<Response> {
  const address = new URL(url, document.baseURI);
  if (address.origin === location.origin) return fetch(url, { ...options, signal });

  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  const worker = new Worker(`data:text/javascript,${encodeURIComponent(SCRIPT)}`);
  let controller: ReadableStreamDefaultController<Uint8Array>;
  const body = new ReadableStream<Uint8Array>({
    start: (own) => void (controller = own),
    cancel: () => end(),
  });
  const stop = () => fail(signal!.reason);
  function end() {
    worker.terminate();
    signal?.removeEventListener('abort', stop);
  }
  function fail(reason: unknown) {
    end();
    reject(reason);
    controller.error(reason);
  }

  worker.onerror = () => fail(new TypeError('Failed to fetch'));
  worker.onmessage = ({ data }: MessageEvent<Told>) => {
    if (data === 'failure') fail(new TypeError('Failed to fetch'));
    else if (data === 'end') {
      end();
      controller.close();
    } else if (data instanceof Uint8Array) controller.enqueue(data);
    else {
      const reply = new Response(data.hasBody ? body : null, data);
      resolve(Object.defineProperty(reply, 'url', { value: data.address }));
    }
  };
  signal?.addEventListener('abort', stop);
  if (signal?.aborted) stop();
  else worker.postMessage([address.href, options]);
  return promise;
}
