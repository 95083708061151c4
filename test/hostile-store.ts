import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';

interface Question {
  name: string;
  file: Buffer;
  /** The first and the last byte that the page asks for. */
  range?: [from: number, to: number];
}

export type Host = (reply: ServerResponse, question: Question) => void;

/** Writes the head of a right reply, and returns the body. */
export function answer(reply: ServerResponse, { file, range }: Question, isRangeHidden = false): Buffer {
  const [from, to] = range ?? [0, file.length];
  const body = file.subarray(from, to + 1);
  const contentRange = `bytes ${from}-${from + body.length - 1}/${file.length}`;
  reply.writeHead(range ? 206 : 200, {
    'content-length': body.length,
    ...(range && !isRangeHidden && { 'content-range': contentRange }),
  });
  return body;
}

const half = (body: Buffer) => body.subarray(0, body.length / 2);

const sound: Host = (reply, question) => reply.end(answer(reply, question));

/** What hosts do, and what lies between them and the user. */
export const HOSTS = {
  sound,
  hidesRange: (reply, question) => reply.end(answer(reply, question, true)),
  knowsNoRanges: (reply, { name, file }) => sound(reply, { name, file }),
  /** This host refuses ranges, and doesn't say how long the whole file is. */
  refusesRanges: (reply, { file, range }) => (range ? reply.writeHead(416).end() : reply.writeHead(200).end(file)),
  /** This host sends a single byte rightly, and anything else wrongly. */
  sendsBegin: (reply, { range, ...rest }) =>
    reply.end(answer(reply, { ...rest, range: range && [0, range[1] - range[0]] }, true)),
  sendsAllAsRange: (reply, { range, ...rest }) =>
    reply.end(answer(reply, { ...rest, range: range && [0, Infinity] }, true)),
  redirects: (reply, { name }) => reply.writeHead(302, { location: `/sound/${name}` }).end(),
  compresses: (reply, { file }) => reply.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(file)),
  /** This host's error message has no end. */
  isGone: (reply) => reply.writeHead(404).write('not found'),
  asksForLogin: (reply) => reply.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Wi-Fi</h1>'),
  hangsUp: (reply) => reply.destroy(),
  cuts: (reply, question) => reply.write(half(answer(reply, question)), () => reply.destroy()),
  /** This host sends no length, so the page can't know that the end is missing. */
  endsEarly: (reply, { file, range }) => {
    const [from, to] = range ?? [0, file.length];
    reply.writeHead(range ? 206 : 200).end(half(file.subarray(from, to + 1)));
  },
  stalls: (reply, question) => reply.write(half(answer(reply, question))),
  neverAnswers: () => {},
  damages: (reply, question) => {
    const body = Buffer.from(answer(reply, question));
    const at = Math.floor(body.length / 2);
    body[at] = ~body[at]!;
    reply.end(body);
  },
} satisfies Record<string, Host>;

/** A plug-in store on hosts of all kinds. The first part of an address names the host, the last one the file. */
export async function hostileStore(files: Record<string, Uint8Array>, hosts: Record<string, Host> = HOSTS) {
  /** What each request asked for, in order. */
  const asked: string[] = [];
  let open = 0;
  const server = createServer((request, reply) => {
    reply.setHeader('access-control-allow-origin', '*');
    reply.setHeader('access-control-allow-headers', 'range');
    reply.setHeader('access-control-expose-headers', 'content-range');
    if (request.method === 'OPTIONS') return reply.end();
    const path = new URL(request.url!, 'http://store').pathname.split('/');
    const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(request.headers.range ?? '') ?? [];
    asked.push(`${path[1]} ${from ? `${from}-${to}` : 'whole'}`);
    const file = Buffer.from(files[path.at(-1)!]!);
    open += 1;
    reply.on('close', () => (open -= 1));
    return hosts[path[1]!]!(reply, { name: path.at(-1)!, file, range: from ? [Number(from), Number(to)] : undefined });
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    asked,
    /** How many replies haven't ended. */
    open: () => open,
    /** The address of one host. */
    base: (host: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/${host}`,
    async close() {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
}
