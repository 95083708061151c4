import { once } from 'node:events';
import {
  createServer,
  type Server,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setImmediate as yieldOnce, setTimeout as pause } from 'node:timers/promises';
import { parseJson } from '../client/base/json.ts';

/** One request as it arrived. */
export interface ReceivedRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
  /** The body as a value, null when it is no JSON. */
  json: any;
  /** Whether the connection ended before the answer did. */
  abandoned: boolean;
  /** Why a stand-in for a real service has sent no words: the status and the body of its refusal, as a rule. */
  refusal?: string;
}

/** Answers one request on the bare response: late, in part, or not at all. */
export type Answer = (request: ReceivedRequest, response: ServerResponse) => void | Promise<void>;

export interface FakeProvider {
  url: string;
  /** Every request so far, but for the preflights that browsers send on their own. */
  requests: ReceivedRequest[];
  /** How the next requests are answered: one answer each, the last one from then on. */
  answer(...answers: Answer[]): void;
  close(): Promise<void>;
}

/** An AI provider on a real socket that does what the test tells it to. */
export async function startFakeProvider(): Promise<FakeProvider> {
  const requests: ReceivedRequest[] = [];
  let script: Answer[] = [json({ error: { message: 'The test has set no answer' } }, 501)];

  async function serve(incoming: IncomingMessage, response: ServerResponse) {
    response.setHeader('access-control-allow-origin', '*');
    if (incoming.method === 'OPTIONS') {
      response.setHeader('access-control-allow-methods', 'GET, POST');
      response.setHeader('access-control-allow-headers', incoming.headers['access-control-request-headers'] ?? '*');
      return void response.writeHead(204).end();
    }
    const body = await text(incoming).catch(() => null);
    if (body === null) return; // The client hung up before it had asked.
    const { method = '', url: path = '', headers } = incoming;
    const request: ReceivedRequest = { method, path, headers, body, json: parseJson(body), abandoned: false };
    response.on('close', () => (request.abandoned = !response.writableEnded));
    requests.push(request);
    const next = script.length > 1 ? script.shift() : script[0];
    await next?.(request, response);
  }

  const server = createServer((incoming, response) => void serve(incoming, response));
  // Node's `fetch` stalls on a connection that is used again while a test holds the timers still.
  server.maxRequestsPerSocket = 1;
  const port = await listenElsewhere(server);
  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    answer: (...answers) => void (script = answers),
    async close() {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}

/** The ports of earlier providers: what the page has learnt about one of them doesn't hold for the next. */
const used = new Set<number>();

/** Listens on a port that no earlier provider has had. */
async function listenElsewhere(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  if (!used.has(port)) {
    used.add(port);
    return port;
  }
  await once(server.close(), 'close');
  return listenElsewhere(server);
}

/** A whole JSON reply. */
export function json(value: unknown, status = 200, headers: Record<string, string> = {}): Answer {
  return (_, response) =>
    void response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(value));
}

/** What a stream does after its last piece. */
export type Ending = 'end' | 'silence' | 'break off';

/** A reply in pieces; a number among them is a pause in milliseconds, a promise one for as long as the test wants. */
export function stream(
  pieces: (string | Uint8Array | number | Promise<void>)[],
  ending: Ending = 'end',
  contentType = 'text/event-stream',
): Answer {
  return async (_, response) => {
    response.writeHead(200, { 'content-type': contentType }).flushHeaders();
    for (const piece of pieces) {
      if (typeof piece === 'number') await (piece > 0 ? pause(piece) : yieldOnce());
      else if (piece instanceof Promise) await piece;
      else response.write(piece);
    }
    if (ending === 'end') response.end();
    if (ending === 'break off') {
      await pause(20); // What was written goes out first.
      response.destroy();
    }
  };
}

/** Takes the request and never says a word. */
export const silence: Answer = () => {};
