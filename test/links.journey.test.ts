/*
 * Starts the server and a Firefox that logs its host lookups, shows a message with a link and then
 * searches the log for the host of that link. A missing entry alone would prove little, as it
 * might just be late. So a second, plain page with another link is opened, and the log is judged
 * once the host of that link has turned up, which also proves that lookups are logged.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { expect, test } from 'vitest';
import { BROWSERS } from './any-browser.ts';
import { isWhole, until } from './browser.ts';
import { serverProcess } from './server-process.ts';

test.skipIf(!BROWSERS.Firefox)('Firefox looks up no host of a link before it is pressed', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'lookups-'));
  // Firefox has several processes, each with a log file of its own, so all files are joined. Any
  // byte is a valid character in latin1.
  const lookups = () =>
    readdirSync(dir)
      .map((file) => readFileSync(join(dir, file), 'latin1'))
      .join('');
  const other = createServer((_, reply) => {
    reply.setHeader('content-type', 'text/html').end('<a href="https://elsewhere.example.org/">link</a>');
  }).listen(0, '127.0.0.1');
  const server = await serverProcess();
  const text = '看[这里](https://memory.example.org/?d=secret)';
  const messages = [{ id: 'm', role: 'ai', text, timestamp: '' }];
  await server.write({
    ostrel_open_conversations: JSON.stringify([{ id: 'c', title: 'c', messages }]),
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
  });
  const browser = await puppeteer.launch({
    browser: 'firefox',
    executablePath: BROWSERS.Firefox!,
    env: { ...process.env, MOZ_LOG: 'nsHostResolver:5,sync', MOZ_LOG_FILE: join(dir, 'log') },
  });
  try {
    const page = await browser.newPage();
    await page.goto(server.url);
    await until(() => page.evaluate(isWhole));
    await page.click('[data-conv-id="c"]');
    // The link has to be on the page before the browser leaves it; otherwise there was nothing to
    // look up.
    await page.waitForSelector('a[href^="https://memory.example.org"]');
    // Lookups come in their order, so those of the first page are through once one of another page is seen.
    await page.goto(`http://127.0.0.1:${(other.address() as AddressInfo).port}`);
    await until(() => lookups().includes('elsewhere.example.org'));
    expect(lookups().match(/memory\.example\.org|tavily/g)).toBeNull();
  } finally {
    await browser.close();
    await server.end();
    other.close();
    rmSync(dir, { recursive: true });
  }
});
