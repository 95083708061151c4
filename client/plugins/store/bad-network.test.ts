import { createHash, randomBytes } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { zip } from '../../../store/zip.ts';
import { until } from '../../../test/browser.ts';
import { HOSTS, hostileStore } from '../../../test/hostile-store.ts';
import { serverProcess, type ServerProcess } from '../../../test/server-process.ts';
import { deletePackage } from '../host/requests.ts';
import { fetchMarketIndex, marketIndex, saveIndexUrl } from './catalog/index.ts';
import { installFromMarket } from './install.ts';
import { dlStop, dlTasks, isFinished } from './tasks.ts';

/** The number of rounds. A longer run by hand also prints what came of it. */
const ROUNDS = Number(process.env.BAD_NETWORK_ROUNDS ?? 15);
const SEED = Number(process.env.BAD_NETWORK_SEED ?? 1);

const NEEDS: Record<string, string[]> = {
  base: [],
  brush: ['base'],
  frame: ['base'],
  album: ['frame', 'brush'],
  clock: [],
};
const IDS = Object.keys(NEEDS);
const SIZES = [2_000, 200_000, 1_300_000];
/** The bad hosts. Most are damages that only a checksum shows: nothing else could reach the disk unseen. */
const BAD = [...Object.values(HOSTS), ...Array.from({ length: 10 }, () => HOSTS.damages)];

/** Random numbers, the same for the same seed. */
function numbers(seed: number): () => number {
  let state = seed;
  return () => (state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32;
}
/** Two generators, so that what the store and the user do doesn't depend on how many requests the network has seen. */
const [random, weather] = [numbers(SEED), numbers(SEED + 1)];
const oneOf = <T>(list: readonly T[], from = random): T => list[Math.floor(from() * list.length)]!;

let badness = 0;
const files: Record<string, Uint8Array> = {};
/** What is in the store now, by plug-in: the digest of its files. */
const published: Record<string, string> = {};
let store: Awaited<ReturnType<typeof hostileStore>>;
let server: ServerProcess;

beforeAll(async () => {
  store = await hostileStore(files, {
    sound: HOSTS.sound,
    moody: (reply, question) => (weather() < badness ? oneOf(BAD, weather) : HOSTS.sound)(reply, question),
  });
  server = await serverProcess();
  const { fetch, setTimeout } = globalThis;
  vi.stubGlobal('fetch', (url: string, request?: RequestInit) => fetch(new URL(url, server.url), request));
  // The time limits and pauses of downloads, up to 20 seconds, pass a hundred times as fast.
  vi.stubGlobal('setTimeout', (run: () => void, ms = 0, ...given: []) =>
    setTimeout(run, ms > 1000 && ms <= 20_000 ? ms / 100 : ms, ...given),
  );
  // The host's report in the log has its own tests.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  saveIndexUrl(`${store.base('sound')}/store/index.json`);
});
afterAll(async () => {
  await store.close();
  await server.end();
});

const digest = (contents: Record<string, Uint8Array | string>) => {
  const hash = createHash('sha256');
  for (const name of Object.keys(contents).sort()) hash.update(`${name}\n`).update(contents[name]!);
  return hash.digest('hex');
};

/** Publishes new versions of some plug-ins. Not every index tells the truth about its packages. */
async function publish(version: string) {
  const plugins = IDS.map((id) => {
    if (!published[id] || random() < 0.5) {
      const manifest = JSON.stringify({ id, version, after: NEEDS[id] });
      const contents = { 'manifest.json': manifest, 'index.js': '', 'picture.png': randomBytes(oneOf(SIZES)) };
      published[id] = digest(contents);
      files[`${id}.zip`] = zip(contents);
    }
    const packed = files[`${id}.zip`]!;
    return {
      id,
      version,
      depends: NEEDS[id],
      downloadUrl: `${store.base('moody')}/store/packages/${id}.zip`,
      sizeBytes: Math.floor(packed.length * oneOf([0, 0.7, 1, 1, 1, 1.5])),
      sha256: random() < 0.3 ? createHash('sha256').update(packed).digest('hex') : '',
    };
  });
  files['index.json'] = Buffer.from(JSON.stringify({ plugins }));
  await fetchMarketIndex();
}

const mods = () => join(server.dataDir, 'mods');

/** What lies on the disk: the digest of each plug-in's files. */
async function installed(): Promise<Record<string, string>> {
  const dirs = await readdir(mods());
  const digests = dirs.map(async (dir) => {
    const names = await readdir(join(mods(), dir));
    const contents = names.map(async (name) => [name, await readFile(join(mods(), dir, name))] as const);
    return [dir, digest(Object.fromEntries(await Promise.all(contents)))] as const;
  });
  return Object.fromEntries(await Promise.all(digests));
}

test('a bad network never costs a plug-in that works', async () => {
  const outcomes: Record<string, number> = {};
  for (let round = 1; round <= ROUNDS; round += 1) {
    if (random() < 0.3) await deletePackage(oneOf(IDS));
    await publish(`1.${round}`);
    badness = oneOf([0, 0.3, 0.5, 0.8]);
    const before = await installed();
    const plugin = oneOf(marketIndex().entries);
    const install = installFromMarket(plugin);
    const task = [...dlTasks.values()].at(-1)!;
    let isInstalling = false;
    const stop = () => {
      if (isFinished(task)) return;
      isInstalling = task.phase === 'install';
      dlStop(task);
    };
    if (random() < 0.25) setTimeout(stop, random() * 80);
    const isInstalled = await install;

    // The server may have the whole package already, and goes on installing.
    if (isInstalling) await new Promise((wait) => setTimeout(wait, 1000));
    await until(async () => !(await readdir(mods())).some((dir) => dir.startsWith('.')));
    const after = await installed();
    const what = `round ${round}, ${plugin.id}: ${task.phase}, ${task.note}`;
    const changed = IDS.filter((id) => after[id] !== before[id]);
    for (const id of changed) expect(after[id], what).toBe(published[id]);
    expect(
      Object.keys(after).filter((dir) => !IDS.includes(dir)),
      what,
    ).toEqual([]);
    if (isInstalled) {
      expect(task.phase, what).toBe('done');
      expect(after[plugin.id], what).toBe(published[plugin.id]);
      expect(Object.keys(after), what).toEqual(expect.arrayContaining(plugin.depends));
    } else {
      expect(['error', 'stopped'], what).toContain(task.phase);
      expect(task.note, what).not.toBe('');
      if (task.phase === 'error') expect(changed, what).not.toContain(plugin.id);
    }
    const kind = `${before[plugin.id] ? 'update' : 'install'}: ${task.phase}`;
    outcomes[kind] = (outcomes[kind] ?? 0) + 1;
    if (task.phase === 'error') outcomes[task.note] = (outcomes[task.note] ?? 0) + 1;
  }
  if (process.env.BAD_NETWORK_ROUNDS) console.info(outcomes);
});
