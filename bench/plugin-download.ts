import { createHash, randomBytes } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser } from 'playwright-core';
import { readMarketIndex, type MarketEntry } from '../client/plugins/store/catalog/entry.ts';
import { zip } from '../store/zip.ts';
import { answer, type Host, hostileStore } from '../test/hostile-store.ts';
import { serverProcess } from '../test/server-process.ts';
import type { Rows } from './measure.ts';
import { install } from './plugins.ts';
import { openProgram } from './rest.ts';

const MB = 1024 * 1024;
const PIECE = 16 * 1024;

/** A host that sends at a limited speed. Replies on the same line share it. */
function limited(bytesPerSecond: number, lineOf: (reply: ServerResponse) => object): Host {
  const freeAt = new WeakMap<object, number>();
  return async (reply, question) => {
    const line = lineOf(reply);
    const body = answer(reply, question);
    for (let at = 0; at < body.length && !reply.destroyed; at += PIECE) {
      // Timers are late on a busy machine. The line makes up for it.
      const free = Math.max(freeAt.get(line) ?? 0, performance.now() - 100);
      freeAt.set(line, free + (PIECE / bytesPerSecond) * 1000);
      await wait(Math.max(0, freeAt.get(line)! - performance.now()));
      reply.write(body.subarray(at, at + PIECE));
    }
    reply.end();
  };
}

/**
 * The time from the start of an update until a package of 8 MB has arrived and goes to the server, against the same
 * file in one stream.
 */
export async function* measurePluginDownload(browser: Browser): Rows {
  const manifest = JSON.stringify({ id: 'large', version: '1.0.0' });
  const packed = zip({ 'manifest.json': manifest, 'index.js': '', 'picture.png': randomBytes(8 * MB) });
  const sha256 = createHash('sha256').update(packed).digest('hex');
  const allTogether = {};
  const store = await hostileStore(
    { 'large.zip': packed },
    {
      each: limited(0.25 * MB, (reply) => reply.socket!),
      all: limited(700_000, () => allTogether),
    },
  );
  const server = await serverProcess();
  // Only what is installed can be updated.
  await install(server, { 'manifest.json': JSON.stringify({ id: 'large' }), 'index.js': '' });
  const page = await browser.newPage({ baseURL: server.url });
  // The slow line is ten times as fast as one on which segments wait for minutes, and so are the time limits.
  await page.addInitScript(() => {
    const { setTimeout } = window;
    const faster = (run: () => void, ms = 0) => setTimeout(run, ms >= 8000 && ms <= 20_000 ? ms / 10 : ms);
    Object.assign(window, { setTimeout: faster });
  });
  const rest = await openProgram(page);
  await rest();

  for (const [host, what] of [
    ['each', 'plug-in of 8 MB from a host that limits each connection, against one stream'],
    ['all', 'the same over a slow line that all connections share, against one stream'],
  ] as const) {
    const downloadUrl = `${store.base(host)}/store/packages/large.zip`;
    const [entry] = readMarketIndex({ plugins: [{ id: 'large', downloadUrl, sha256 }] }, downloadUrl);
    const [ours, yardstick] = await page.evaluate(timeBoth, entry!);
    yield { what, unit: 's', ours: ours!, yardstick: yardstick! };
  }
  await page.close();
  await server.end();
  await store.close();
}

async function timeBoth(plugin: MarketEntry) {
  const start = performance.now();
  const [result] = await window.OstrelMarket.updateBatch([{ plugin, current: '' }]);
  if (!result?.ok) throw new Error('not installed');
  const { startTime } = performance
    .getEntriesByType('resource')
    .findLast(({ name }) => name.includes('/api/plugins/install'))!;
  const plain = performance.now();
  await (await fetch(plugin.downloadUrl, { cache: 'no-store' })).blob();
  return [startTime - start, performance.now() - plain].map((ms) => ms / 1000);
}
