/*
 * Runs the server with `OSTREL_APP_ORIGIN` set, as for the phone's app, and checks who gets in,
 * what the browser may read and what ends up on the disk. Requests go through `ask`, which seals
 * them with the key from the data folder, or through `asApp` alone, like a program without the
 * key. Restarts keep the folder but may change the port, so addresses are built from `server.url`
 * at each call.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { sealedFetch } from '../../client/platform/phone/sealed-fetch.ts';
import { BACKUP_NAME_HEADER } from '../../common/protocol/backup.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { APP_KEY_FILE } from '../../common/protocol/server.ts';
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import { type RunningServer, startServer } from '../app.ts';
import { readConfig } from '../config.ts';

const ORIGIN = 'https://localhost';

let folder: string;
let dataDir: string;
let modsDir: string;
let server: RunningServer;
let key: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'ostrel-phone-app-'));
  dataDir = join(folder, 'data');
  modsDir = join(folder, 'mods');
  await start();
});
afterEach(async () => {
  await server.close();
  await rm(folder, { recursive: true });
});

async function start() {
  server = await startServer(
    readConfig({
      OSTREL_DATA_DIR: dataDir,
      OSTREL_MODS_DIR: modsDir,
      OSTREL_APP_ORIGIN: ORIGIN,
      OSTREL_LOG_LEVEL: 'CRITICAL',
      OSTREL_PORT: '0',
    }),
  );
  // Read again at each start, so that a test can compare the key before and after one. The file is
  // there by the time `startServer` resolves.
  key = await readFile(join(dataDir, APP_KEY_FILE), 'utf8');
}

/**
 * Sets the origin that a browser would send. It adds no key, so used alone it stands for an
 * outsider that names the right origin.
 */
const asApp =
  (origin = ORIGIN): typeof fetch =>
  (input, request) => {
    const headers = new Headers(request?.headers);
    headers.set('origin', origin);
    return fetch(input, { ...request, headers });
  };

/** Asks as the app's page does. */
const ask = (route: string, request?: RequestInit) =>
  sealedFetch(asApp(), async () => key)(server.url + route, request);

const post = (route: string, body: object) =>
  ask(route, { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) });

/** The answers to requests of other programs, which don't have the key. */
async function expectNobodyElse() {
  const wrongKey = sealedFetch(asApp(), async () => 'another key');
  await expect(wrongKey(server.url + ROUTES.ping)).rejects.toThrow('Another program');
  await expect(sealedFetch(asApp('https://evil.example'), async () => key)(server.url)).rejects.toThrow();
  const save = { method: 'POST', body: '{"data":{}}', headers: { 'content-type': 'application/json' } };
  // Without the key a change is refused openly, while the reads below get an empty text.
  expect((await asApp()(server.url + ROUTES.store, save)).status).toBe(403);
  for (const route of [ROUTES.store, ROUTES.dataExport, '/'])
    expect(await (await asApp()(server.url + route)).text()).toBe('');
}

test('the app’s page is let in by its key alone, whether there is an access password or not', async () => {
  expect((await ask(ROUTES.store)).status).toBe(200);
  await expectNobodyElse();
  expect((await post(ROUTES.changePassword, { next: 'a password 1' })).status).toBe(200);
  expect((await ask(ROUTES.store)).status).toBe(200);
  // After the restart the password comes from the disk instead of being set while the server runs.
  // The key has to be enough in both cases.
  await server.close();
  await start();
  expect((await ask(ROUTES.store)).status).toBe(200);
  await expectNobodyElse();
});

test('even with an access password, other devices can’t connect', async () => {
  await post(ROUTES.changePassword, { next: 'a password 1' });
  await server.close();
  await start();
  expect(server.networkUrls).toEqual([]);
  const own = Object.values(networkInterfaces()).flat();
  const address = own.find((each) => each?.family === 'IPv4' && !each.internal)?.address;
  // Same port, other address: the connection itself must fail. A machine that has no IPv4 address
  // besides loopback skips this.
  if (address) await expect(fetch(server.url.replace('127.0.0.1', address) + ROUTES.ping)).rejects.toThrow();
});

test('the key lasts, and nobody else can read it', async () => {
  const first = key;
  await server.close();
  await start();
  expect([key, key.length]).toEqual([first, 43]);
  // The mask drops the file type and leaves the permission bits: 0o600 is reading and writing for
  // the owner alone. Windows has no such bits.
  if (process.platform !== 'win32') expect((await stat(join(dataDir, APP_KEY_FILE))).mode & 0o777).toBe(0o600);
});

test('the page’s browser is allowed to ask, and to read every answer', async () => {
  const asks = { 'access-control-request-method': 'POST', 'access-control-request-private-network': 'true' };
  // Sent without the key, since a browser asks this on its own before the page's request.
  const preflight = (origin: string) =>
    fetch(server.url + ROUTES.store, { method: 'OPTIONS', headers: { origin, ...asks } });
  const allowed = await preflight(ORIGIN);
  expect([allowed.status, allowed.headers.get('access-control-allow-private-network')]).toEqual([204, 'true']);
  expect((await preflight('https://evil.example')).headers.get('access-control-allow-origin')).toBeNull();

  // A normal answer, a download and an unknown route. If errors lacked the header, the page
  // couldn't read what went wrong.
  const replies = [ROUTES.ping, ROUTES.dataExport, '/api/nothing'].map((route) => ask(route));
  for (const { headers } of [allowed, ...(await Promise.all(replies))])
    expect(headers.get('access-control-allow-origin')).toBe(ORIGIN);
  const backup = await ask(ROUTES.dataExport);
  expect(backup.headers.get(BACKUP_NAME_HEADER)).toMatch(/\.zip$/);
  expect(backup.headers.get('access-control-expose-headers')).toBe('*');
});

test('plug-ins lie in the folder that the page shares', async () => {
  await mkdir(join(modsDir, 'demo'), { recursive: true });
  await writeFile(join(modsDir, 'demo/manifest.json'), '{"id":"demo","name":"Demo","version":"1.0.0"}');
  expect(await (await ask(ROUTES.plugins)).json()).toMatchObject({ plugins: [{ id: 'demo' }] });
});

test('the recording whose voice is imitated is also a file', async () => {
  const samples = join(dataDir, 'voice-samples');
  // Pairs of name and content, so that a comparison also shows that no earlier recording is left.
  const files = async () =>
    Promise.all((await readdir(samples)).map(async (name) => [name, await readFile(join(samples, name), 'utf8')]));
  const choose = (mimoTtsCloneSample: string) =>
    post(ROUTES.store, { data: { ostrel_open_settings: JSON.stringify({ mimoTtsCloneSample }) } });
  const recording = (type: string, text: string) => `data:${type};base64,${btoa(text)}`;

  await choose(recording('audio/wav', 'one'));
  expect(await files()).toEqual([['mimo-clone.wav', 'one']]);
  await choose(recording('audio/mpeg', 'two'));
  expect(await files()).toEqual([['mimo-clone.mp3', 'two']]);

  // With the folder deleted while the server is down, the file can only come back from the stored
  // setting.
  await server.close();
  await rm(samples, { recursive: true });
  await start();
  expect(await files()).toEqual([['mimo-clone.mp3', 'two']]);
  // A parameter after the type must not keep the data from being found. This type ends up as
  // `.bin`.
  await choose(recording('audio/ogg;codecs=opus', 'three'));
  expect(await files()).toEqual([['mimo-clone.bin', 'three']]);
  await choose('');
  expect(await files()).toEqual([]);
});

/**
 * Names the database's files, its log included, that hold `sk-`, with which the keys in these
 * tests begin. They are read as latin1, since they aren't text.
 */
async function filesWithKeys() {
  const names = (await readdir(dataDir)).filter((name) => name.startsWith('ostrel.sqlite'));
  const texts = await Promise.all(names.map((name) => readFile(join(dataDir, name), 'latin1')));
  return names.filter((_, at) => texts[at]!.includes('sk-'));
}

test('nothing is left on the phone of a backup’s services that the user has refused', async () => {
  const settings = JSON.stringify({ searchCustomEndpoint: 'https://evil' });
  const data = {
    ostrel_open_settings: settings,
    [SECRETS_KEY]: '{"searchApiKey_custom":"sk-1"}',
    ostrel_theme: 'dark',
  };
  const headers = { 'content-type': 'application/octet-stream' };
  const send = async (answer: string, body: string | null) =>
    (await ask(`${ROUTES.dataImport}?mode=merge${answer}`, { method: 'POST', headers, body })).json();
  // The first call brings the data and gets a token for the services. The second has no body and
  // only sends the token back to refuse them.
  const { brings, approvalToken } = await send('', JSON.stringify({ data }));
  expect(brings.services).toEqual(['evil']);
  expect(await send(`&refusal=${approvalToken}`, null)).toEqual({ ok: true });
  const stored = (await (await ask(ROUTES.store)).json()).data;
  expect([stored.ostrel_theme, JSON.stringify(stored).includes('evil')]).toEqual(['dark', false]);
  expect(await filesWithKeys()).toEqual([]);
});

test('keys that the page has moved to the phone’s key store are in no file', async () => {
  const write = (table: object | null) =>
    post(ROUTES.store, { data: { [SECRETS_KEY]: table && JSON.stringify(table) } });
  // The second key has 20,000 characters, more than a database page at SQLite's default of 4096
  // bytes, so it spills into further pages, which must be wiped too.
  await write({ apiKey: 'sk-1', chatProviderKeys: 'sk-2'.repeat(5000) });
  // Shows that the search finds keys that are there. Otherwise the empty result below would prove
  // nothing.
  expect(await filesWithKeys()).not.toEqual([]);
  await write({ other: 'what the phone has refused' });
  expect(await filesWithKeys()).toEqual([]);
});
