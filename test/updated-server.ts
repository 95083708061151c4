import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/**
 * The server after an update, behind a browser that has kept older pages: each visit gets the page as `age` changes it.
 * Returning it unchanged delivers the page of today.
 */
export async function updatedServer(target: string, age: (page: string, visit: number) => string) {
  let visits = 0;
  const proxy = createServer((asked, reply) => {
    const { method, url = '', headers } = asked;
    const isVisit = url === '/' && headers.accept?.includes('text/html');
    const passed = request(new URL(url, target), { method, headers: { ...headers, 'accept-encoding': 'identity' } });
    passed.on('response', async (answer) => {
      if (!isVisit) return void answer.pipe(reply.writeHead(answer.statusCode!, answer.headers));
      const page = age(await text(answer), (visits += 1));
      reply.writeHead(200, { 'content-type': 'text/html', 'cache-control': 'no-cache' }).end(page);
    });
    passed.on('error', () => reply.destroy());
    reply.on('close', () => passed.destroy());
    asked.pipe(passed);
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    visits: () => visits,
    close() {
      proxy.closeAllConnections();
      proxy.close();
    },
  };
}

/** A page from before the update, whose files the browser still has. */
export const older = (page: string) => page.replace(/(?<=<meta name="build" content=")\w+/, 'older');
/** A page from before the update, whose files are gone. */
export const shell = (page: string) => older(page).replaceAll(/\/assets\/(index|rest)-[\w-]+\.js/g, '/assets/gone.js');

/** The build of the page that shows. Runs in the page. */
export const buildOfPage = () => document.querySelector<HTMLMetaElement>('meta[name="build"]')!.content;
