/*
 * Posts patches to a running server over HTTP and times them against the same values put straight
 * into a table of a temporary database. For each size, the median of several rounds gives either
 * rate.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { Agent, request } from 'node:http';
import { dirname, join } from 'node:path';
import { openDatabase, transaction } from '../server/database.ts';
import { median, type Row, type Rows } from './measure.ts';

const ROUNDS = 5;
const WRITES = 200;

const SIZES = [2000, 200_000];

/**
 * The number of accepted patches a second, one after the other, against bare transactions of the same size on the same
 * disk with the same durability.
 */
export async function* measureWrites(url: string, dataDir: string): Rows {
  for (const size of SIZES) yield await writesOf(url, dataDir, size);
}

async function writesOf(url: string, dataDir: string, size: number): Promise<Row> {
  const value = 'x'.repeat(size);
  // One connection is kept open, so setting it up isn't paid for with each patch.
  const agent = new Agent({ keepAlive: true });
  const post = (body: string) =>
    new Promise<void>((accepted, failed) => {
      const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) };
      const sent = request(`${url}/api/store`, { method: 'POST', agent, headers }, (reply) => {
        if (reply.statusCode !== 200) failed(new Error(`refused with ${reply.statusCode}`));
        // The body has to be drained, or `end` wouldn't come. After a refusal, `accepted` has no
        // effect, as the promise has failed already.
        reply.resume().on('end', accepted);
      });
      sent.on('error', failed).end(body);
    });
  // 200 writes in 400 ms give 500 per second.
  const perSecond = (start: number) => (WRITES / (performance.now() - start)) * 1000;

  const ours = async () => {
    const start = performance.now();
    // The number in front makes each value of a round differ from the one before.
    for (let i = 0; i < WRITES; i++) await post(JSON.stringify({ data: { bench: `${i}${value}` } }));
    return perSecond(start);
  };

  // A sibling of the data folder, removed again at the end.
  const bare = await mkdtemp(join(dirname(dataDir), 'ostrel-bare-'));
  const database = openDatabase(bare);
  database.exec('CREATE TABLE plain (key TEXT PRIMARY KEY, value TEXT)');
  const put = database.prepare('REPLACE INTO plain VALUES (?, ?)');
  const plain = () => {
    const start = performance.now();
    for (let i = 0; i < WRITES; i++) transaction(database, () => put.run('bench', `${i}${value}`));
    return perSecond(start);
  };

  const row = { ours: await median(ROUNDS, ours), yardstick: await median(ROUNDS, plain) };
  agent.destroy();
  database.close();
  await rm(bare, { recursive: true });
  return { what: `accepted patches of ${size / 1000} kB`, unit: 'per s', ...row };
}
