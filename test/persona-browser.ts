import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { PersonaBrowser } from '../server/browser/browser.ts';
import type { StepArgs } from '../server/browser/steps.ts';
import { CHROMIUM } from './browser.ts';

/** The address of a website that tests need no network for. No real one has it. */
export const SITE = 'http://198.51.100.7';

/** Has a page wait for an answer that never comes. It is as stuck as in an endless loop, but takes no computing time. */
export const STUCK = "const asked = new XMLHttpRequest(); asked.open('GET', '/never', false); asked.send()";

type Answer = (asked: http.IncomingMessage, reply: http.ServerResponse) => void;

/** The persona's browser, shared by the tests of one file. It sees the web as the user's proxy shows it. */
export function personaBrowser() {
  /** The pages by path: the HTML, or what answers. What is at `/never` never does. */
  const pages: Record<string, string | Answer> = {};
  const web = http.createServer((asked, reply) => {
    const page = pages[new URL(asked.url!).pathname];
    if (typeof page === 'function') return page(asked, reply);
    reply.writeHead(page ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html>${page}`);
  });

  /** The requests to a server that only this computer may reach. */
  const reached: string[] = [];
  const own = http.createServer((asked, reply) => {
    reached.push(asked.url!);
    reply.end('secret');
  });
  const portOf = (server: http.Server) => (server.address() as AddressInfo).port;

  /** The user's proxy, behind which the pages are. */
  const userProxy = () => `http://127.0.0.1:${portOf(web)}`;

  const folder = mkdtempSync(join(tmpdir(), 'ostrel-test-'));
  const program = join(folder, 'browser.sh');
  const downloads = join(folder, '下载');
  let mayDownload = true;
  const browser = new PersonaBrowser({
    browser: program,
    ownPorts: () => [portOf(own)],
    proxyFor: async () => new URL(userProxy()),
    knownFolders: async () => ({ downloads }),
    mayDownload: () => mayDownload,
  });

  beforeAll(async () => {
    await Promise.all([web, own].map((server) => once(server.listen(0, '127.0.0.1'), 'listening')));
    vi.stubEnv('TMPDIR', folder);
    writeFileSync(program, `#!/bin/sh\nexec "${CHROMIUM}" --headless=new --no-sandbox "$@"\n`, { mode: 0o755 });
  });
  beforeEach(() => {
    for (const path of Object.keys(pages)) delete pages[path];
    pages['/never'] = () => {};
  });
  afterAll(async () => {
    await browser.close();
    vi.unstubAllEnvs();
    for (const server of [web, own]) {
      server.closeAllConnections();
      server.close();
    }
    rmSync(folder, { recursive: true, force: true });
  });

  const take = (action: string, args: Partial<StepArgs> = {}, stopped = new AbortController().signal) =>
    browser.take(action, { url: '', ref: '', text: '', ...args }, stopped);

  return {
    pages,
    userProxy,
    reached,
    ownAddress: () => `http://127.0.0.1:${portOf(own)}`,
    folder,
    program,
    downloads,
    /** The profile folders of the browsers that run. */
    profiles: () => readdirSync(folder).filter((name) => name.startsWith('ostrel-browser-')),
    isOpen: () => browser.isOpen(),
    allowDownloads: (isAllowed: boolean) => void (mayDownload = isAllowed),
    take,
    open(html: string, path = '/') {
      pages[path] = html;
      return take('goto', { url: SITE + path });
    },
    /** Clicks the thing with this label in the text that was seen, or fills it. */
    use(seen: string, label: string, text?: string) {
      const ref = new RegExp(String.raw`\[(\d+)\] \S+：${label}`).exec(seen)![1]!;
      return text === undefined ? take('click', { ref }) : take('type', { ref, text });
    },
  };
}
