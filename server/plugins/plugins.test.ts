/*
 * Tests the plug-in routes against a real server process that all tests share. Plug-ins get into
 * `mods/` in two ways: `upload` sends a package to the install route, while `folder` and plain
 * file writes put things there as a user would, and the next `list` has the server unpack new
 * packages. The folder is emptied before each test, but the store lives on, so a test that changes
 * settings has to set them back. The last three tests cut installs short and check what is left.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ModManifest } from '../../common/plugins/manifest.ts';
import type { PluginListReply } from '../../common/protocol/plugins.ts';
import { zip } from '../../store/zip.ts';
import { type ServerProcess, serverProcess } from '../../test/server-process.ts';

let server: ServerProcess;
let mods: string;
/** The folder of a file manager that notes what it is asked to open. */
let programs: string;

beforeAll(async () => {
  programs = await mkdtemp(join(tmpdir(), 'ostrel-programs-'));
  const opener = process.platform === 'darwin' ? 'open' : 'xdg-open';
  // Writes its first argument without a line break, so that a test can compare the text with the
  // path as it is.
  await writeFile(join(programs, opener), `#!/bin/sh\nprintf %s "$1" > '${programs}/opened'\n`);
  await chmod(join(programs, opener), 0o700);
  server = await serverProcess({ PATH: programs + delimiter + process.env.PATH });
  mods = join(server.dataDir, 'mods');
});
beforeEach(async () => {
  // `.packages.json` goes too. If it stayed, a package of the same name, size and time would count
  // as unpacked.
  for (const name of await readdir(mods)) await rm(join(mods, name), { recursive: true });
});
afterAll(async () => {
  await server.end();
  await rm(programs, { recursive: true });
});

/**
 * The reply must be JSON. Its fields are spread after `status`, so a field of that name in it
 * would win.
 */
async function call(method: string, path: string, body?: Uint8Array<ArrayBuffer>, type = 'application/zip') {
  const headers: Record<string, string> = body ? { 'content-type': type } : {};
  const reply = await fetch(server.url + path, { method, headers, body: body ?? null });
  return { status: reply.status, ...(await reply.json()) };
}
const upload = (name: string, body: Uint8Array<ArrayBuffer>) =>
  call('POST', `/api/plugins/install?name=${encodeURIComponent(name)}`, body);
const list = (): Promise<PluginListReply> => call('GET', '/api/plugins');
const plugins = async () => (await list()).plugins.map(({ dir, version }) => [dir, version]);
const only = async () => (await list()).plugins[0] as ModManifest;
/**
 * The version is also the text of `index.js`, which shows which one is served. `files` comes last
 * and can replace the manifest.
 */
const plugin = (id: string, version: string, files: Record<string, string> = {}) =>
  zip({ 'manifest.json': JSON.stringify({ id, version }), 'index.js': `'${version}'`, ...files });

/**
 * Writes a plug-in by hand, past the checks of an install. Files that are already in the folder
 * stay unless they are named here.
 */
async function folder(name: string, manifest: object, files: Record<string, string> = {}) {
  await mkdir(join(mods, name), { recursive: true });
  for (const [file, text] of Object.entries({ 'manifest.json': JSON.stringify(manifest), ...files })) {
    await writeFile(join(mods, name, file), text);
  }
}

test('a package is uploaded, replaced whole and deleted', async () => {
  const installed = await upload('demo-1.0.zip', plugin('demo', '1.0', { 'old.js': '', 'README.md': '# 说明' }));
  expect(installed).toMatchObject({ ok: true, id: 'demo', files: 4, message: '已安装 demo（4 个文件）' });
  const { plugins: first } = await list();
  expect(first).toMatchObject([{ id: 'demo', dir: 'demo', version: '1.0', hasManifest: true }]);
  const { plugins: published } = await call('GET', '/mods/index.json');
  expect(published).toEqual(first);
  expect(await call('GET', '/api/plugins/demo/readme')).toMatchObject({ ok: true, name: 'README.md', text: '# 说明' });

  // Named as a browser names a second download. `old.js` must be gone afterwards, since the new
  // folder takes the old one's place instead of being merged into it.
  await upload('demo-1.0 (1).zip', plugin('demo', '1.0'));
  expect((await only()).installedAt).toBeGreaterThan(first[0]!.installedAt!);
  expect((await fetch(`${server.url}/mods/demo/old.js`)).status).toBe(404);
  expect(await call('GET', '/api/plugins/demo/readme')).toMatchObject({
    status: 404,
    message: '该插件没有 README 文件',
  });

  expect(await call('DELETE', '/api/plugins/demo')).toMatchObject({ ok: true, deleted: 'demo' });
  expect(await plugins()).toEqual([]);
  const missing = { status: 404, message: '没有找到插件「demo」的目录（可能已经被删掉了）' };
  expect(await call('DELETE', '/api/plugins/demo')).toMatchObject(missing);
});

test('an upload says what was installed, and what was left out', async () => {
  const manifest = JSON.stringify({ id: 'demo', name: '灯' });
  const files = { 'manifest.json': manifest, 'icon.svg': '', 'a.exe': '', 'b.exe': '', 'c.exe': '' };
  // Installed are the manifest and `index.js`. Of the four others the message names three and
  // gives the total.
  expect(await upload('demo.zip', plugin('demo', '1', files))).toMatchObject({
    skipped: 4,
    message: '已安装 灯（2 个文件；不允许带的文件没有装：icon.svg、a.exe、b.exe 等 4 个）',
  });
});

// Names that could clash: with the published list, with a package, with devices of Windows, with
// its dropping of a dot at the end, and with the install route.
test.each(['index.json', 'x.zip', 'aux', 'NUL.1', 'dot.', 'install'])('a plug-in may be called %s', async (id) => {
  const isInstalled = { installResults: [], plugins: [{ id, version: '2' }] };
  await upload(`${id}.zip`, plugin(id, '1'));
  await upload(`${id}.zip`, plugin(id, '2'));
  expect(await list()).toMatchObject(isInstalled);
  const { dir } = await only();
  // The folder's name can differ from the id: it has no dot or `.zip` at its end, and no `aux` or
  // `nul` at its start.
  expect(dir).not.toMatch(/\.(zip)?$|^(aux|nul)/i);
  expect(await (await fetch(`${server.url}/mods/${dir}/index.js`)).text()).toBe("'2'");
  // An earlier version has installed the plug-in in this folder.
  await rename(join(mods, dir), join(mods, id));
  expect(await list()).toMatchObject(isInstalled);
  await upload(`${id}.zip`, plugin(id, '3'));
  expect(await list()).toMatchObject({ plugins: [{ id, version: '3' }] });
  expect((await list()).plugins).toHaveLength(1);
  await call('DELETE', `/api/plugins/${id}`);
  expect(await plugins()).toEqual([]);
});

test('a package in the folder may hold a plug-in of its own name', async () => {
  await writeFile(join(mods, 'x.zip'), plugin('x.zip', '1'));
  expect(await list()).toMatchObject({ installResults: [{ ok: true }], plugins: [{ id: 'x.zip' }] });
  // The second list unpacks nothing, so the package is still there beside its plug-in and its
  // record holds.
  expect(await list()).toMatchObject({ installResults: [] });
});

test('names that differ only in case are one', async () => {
  await upload('demo.zip', plugin('demo', '1'));
  // The case of the file's name doesn't matter, but that of the id does: on a disk that ignores
  // case, `Demo` would land in the folder of `demo`.
  expect(await upload('Demo.zip', plugin('demo', '2'))).toMatchObject({ ok: true });
  expect(await upload('Demo.zip', plugin('Demo', '3'))).toMatchObject({
    status: 400,
    message: expect.stringContaining('已经有插件「demo」了'),
  });
  expect(await plugins()).toEqual([['demo', '2']]);
});

test('the list doesn’t wait for a package of many files', async () => {
  const files = Array.from({ length: 600 }, (_, at) => [`${at}.js`, '']);
  let isInstalled = false;
  const done = upload('demo.zip', plugin('demo', '1', Object.fromEntries(files))).then(() => (isInstalled = true));
  // Something in `mods/` means that the draft is being written, which happens outside the queue
  // that `list` waits in.
  await vi.waitUntil(async () => (await readdir(mods)).length > 0);
  // The array is filled from left to right: the flag is read after the list has answered, so false
  // means that the list came first.
  expect([await plugins(), isInstalled]).toEqual([[], false]);
  await done;
  expect(await plugins()).toEqual([['demo', '1']]);
});

test('a package replaces another plug-in only when its file is named like it', async () => {
  await upload('other.zip', plugin('other', '1'));
  const refused = await upload('demo.zip', plugin('other', '2'));
  expect(refused).toMatchObject({ status: 400, message: expect.stringContaining('插件 other 已存在') });
  expect(await plugins()).toEqual([['other', '1']]);
});

test('nothing is lost when a package has no place to go to', async () => {
  await folder('demo-1.0', { id: 'demo', version: '1.0' });
  await writeFile(join(mods, 'demo'), 'notes');
  await folder('lamp', { id: 'light' });
  // `demo` finds a file where its folder should go, and `lamp` finds the folder of the plug-in
  // `light`. Neither may be overwritten, and `demo-1.0` must outlast the failed update.
  for (const id of ['demo', 'lamp']) {
    expect(await upload(`${id}.zip`, plugin(id, '2'))).toMatchObject({ ok: false, status: 400 });
  }
  expect(await plugins()).toEqual([
    ['demo-1.0', '1.0'],
    ['lamp', ''],
  ]);
  expect(await readFile(join(mods, 'demo'), 'utf8')).toBe('notes');
});

test('whatever a manifest says, the other plug-ins are listed', async () => {
  // Valid JSON, 20,000 levels deep, on which code that calls itself for each level can run out of
  // stack.
  const deep = '['.repeat(20_000) + ']'.repeat(20_000);
  const texts = ['{"name":{"toString":1}}', `{"version":${deep}}`, `{"capabilities":[${deep},"theme"]}`];
  for (const [at, text] of texts.entries()) await folder(`odd${at}`, {}, { 'manifest.json': text });
  await folder('demo', {});
  const { plugins: found } = await list();
  expect(found.map(({ name }) => name)).toEqual(['demo', 'odd0', 'odd1', 'odd2']);
  expect(found.at(-1)).toMatchObject({ capabilities: ['theme'] });
});

test('a package in the folder is unpacked once, and again when it has changed', async () => {
  const file = join(mods, 'demo-main.zip');
  await writeFile(file, plugin('demo', '1'));
  expect(await list()).toMatchObject({
    installResults: [{ zip: 'demo-main.zip', ok: true }],
    plugins: [{ id: 'demo' }],
  });

  // Marks the installed folder: unpacking the package again would bring version 1 back.
  await folder('demo', { id: 'demo', version: 'edited' });
  // After a backup was restored, the file's time differs.
  await utimes(file, 1, 1);
  expect(await list()).toMatchObject({ installResults: [], plugins: [{ version: 'edited' }] });

  // As if copying had only got so far. A zip's directory is at its end, so the first 100 bytes
  // can't be read as one.
  await writeFile(file, plugin('demo', '2').slice(0, 100));
  const half = { zip: 'demo-main.zip', ok: false, error: 'zip 为空或无法解析' };
  expect(await list()).toMatchObject({ installResults: [half], plugins: [{ version: 'edited' }] });
  // A failed package keeps its earlier record, whose size and time don't fit the file, and is
  // therefore tried again at each list.
  expect(await list()).toMatchObject({ installResults: [half] });

  await writeFile(file, plugin('demo', '2'));
  expect(await list()).toMatchObject({ installResults: [{ ok: true }], plugins: [{ version: '2' }] });

  // Sorted by number, 3.9 is unpacked before 3.10, so the newer one ends up in place although its
  // file was written first.
  for (const version of ['3.10', '3.9']) await writeFile(join(mods, `demo-${version}.zip`), plugin('demo', version));
  expect(await plugins()).toEqual([['demo', '3.10']]);

  // The three packages have to go as well, or the next list would install the plug-in again.
  await call('DELETE', '/api/plugins/demo');
  expect(await plugins()).toEqual([]);
  expect(await readdir(mods)).toEqual(['.packages.json']);
});

test('of two folders with one id the higher version counts, and both go', async () => {
  // Compared as numbers, 10 is more than 9. Compared as text, 1.9 would win.
  await folder('demo-1.10', { id: 'demo', version: '1.10' });
  await folder('demo', { id: 'demo', version: '1.9' });
  await folder('名字 1', { id: 'failed_demo' });
  expect(await plugins()).toEqual([
    ['demo-1.10', '1.10'],
    ['名字 1', ''],
  ]);
  expect((await list()).plugins).toMatchObject([{ name: 'demo' }, { name: '名字 1' }]);
  // What is uploaded counts even when it is older: 1.2 takes the place of both folders.
  await upload('demo.zip', plugin('demo', '1.2'));
  expect(await plugins()).toEqual([
    ['demo', '1.2'],
    ['名字 1', ''],
  ]);
  await folder('demo-1.10', { id: 'demo', version: '1.10' });
  await call('DELETE', '/api/plugins/demo');
  await call('DELETE', `/api/plugins/${encodeURIComponent('名字 1')}`);
  expect(await plugins()).toEqual([]);
});

test('a file is found however its name is composed', async () => {
  // The same name twice: NFC has プ as one character, NFD as フ and a mark. The one on the disk is
  // NFD.
  const names = ['プラグイン.js'.normalize('NFC'), 'プラグイン.js'.normalize('NFD')];
  await folder('by-hand', {}, { [names[1]!]: 'a' });
  await upload('packed.zip', plugin('packed', '1', { [names[1]!]: 'a' }));
  for (const id of ['by-hand', 'packed'])
    for (const name of names)
      expect(await (await fetch(`${server.url}/mods/${id}/${encodeURIComponent(name)}`)).text()).toBe('a');
});

test('browsers get the files of a plug-in, and each only once', async () => {
  await folder('名字 #1', {}, { 'a b.js': 'a' });
  const url = `${server.url}/mods/${encodeURIComponent('名字 #1')}/a%20b.js`;
  const reply = await fetch(url);
  expect(reply.headers.get('content-type')).toMatch('text/javascript');
  expect(reply.headers.get('cache-control')).toBe('no-cache');
  expect(reply.headers.get('cross-origin-resource-policy')).toBe('same-origin');
  expect(await reply.text()).toBe('a');
  const headers = { 'if-none-match': reply.headers.get('etag')! };
  expect((await fetch(url, { headers })).status).toBe(304);
  // One byte becomes three. The tag holds the size besides the time, so it changes even if both
  // writes share a time.
  await writeFile(join(mods, '名字 #1', 'a b.js'), 'new');
  expect(await (await fetch(url, { headers })).text()).toBe('new');
});

test('the pages of a plug-in run no scripts while it is off, also where the browser has kept them', async () => {
  await folder('demo-1.0', { id: 'demo' }, { 'help.html': '<script></script>' });
  await folder('eager', { defaultEnabled: true }, { 'help.html': '' });
  const save = async (data: object) => {
    const body = JSON.stringify({ data });
    const headers = { 'content-type': 'application/json' };
    expect((await fetch(`${server.url}/api/store`, { method: 'POST', headers, body })).ok).toBe(true);
  };
  // Carried from one request to the next, like a browser that has kept the page.
  let etag = '';
  const open = async (dir: string) => {
    const reply = await fetch(`${server.url}/mods/${dir}/help.html`, { headers: { 'if-none-match': etag } });
    etag = reply.headers.get('etag')!;
    return [reply.status, reply.headers.get('content-security-policy')];
  };
  const own = "frame-ancestors 'self'";
  expect(await open('demo-1.0')).toEqual([200, `${own}, sandbox`]);
  // The switch changes the tag as well. A 304 here would leave the browser with the sandbox that
  // came with the kept page.
  await save({ ostrel_plugin_demo: '1' });
  expect(await open('demo-1.0')).toEqual([200, own]);
  expect(await open('eager')).toEqual([200, own]);
  await save({ ostrel_plugins_enabled: '0' });
  expect(await open('eager')).toEqual([200, `${own}, sandbox`]);
  await save({ ostrel_plugins_enabled: null, ostrel_plugin_demo: null });
});

test('nothing but the files of plug-ins is served', async () => {
  await folder('demo', {}, { '.hidden': '', 'index.html': '' });
  await symlink(server.dataDir, join(mods, 'demo', 'out'));
  await writeFile(join(mods, 'demo.zip'), '');
  // `fetch` would resolve the dots itself.
  const get = (path: string) =>
    new Promise((resolve) => {
      request(server.url, { path }, (reply) => resolve(reply.resume().statusCode)).end();
    });
  // Shows that this way of asking reaches files at all, so that the refusals below mean something.
  expect(await get('/mods/demo/index.html')).toBe(200);
  // Among these are folders, a hidden file, a link that leads out, a broken escape, and dots and
  // slashes in plain and escaped form.
  for (const path of [
    ...['', 'demo', 'demo/', 'demo.zip', 'demo/.hidden', 'demo/out/ostrel.sqlite', 'demo/%zz'],
    ...['demo/../../ostrel.sqlite', 'demo/%2e%2e/%2e%2e/ostrel.sqlite', 'demo/..%2f..%2fostrel.sqlite'],
    ...['%2e%2e/ostrel.sqlite', '..%5costrel.sqlite', '.packages.json'],
  ]) {
    expect(await get(`/mods/${path}`), path).toBeOneOf([400, 404]);
  }
});

test('folders open in the file manager, but none outside the plug-in', async () => {
  const open = (query: string) => call('POST', `/api/plugins/open-folder${query}`);
  await folder('demo-1.0', { id: 'demo' });
  // A shell would run `$(id)`, so the name must reach the program as a plain argument.
  await mkdir(join(mods, 'demo-1.0', '$(id) 图'));
  await symlink(server.dataDir, join(mods, 'demo-1.0', 'out'));
  for (const [query, path] of [
    ['', mods],
    ['?id=demo', join(mods, 'demo-1.0')],
    [`?id=demo-1.0&sub=${encodeURIComponent('$(id) 图')}`, join(mods, 'demo-1.0', '$(id) 图')],
  ] as const) {
    expect(await open(query)).toMatchObject({ ok: true, path });
    // The server answers once the opener has ended, or after 1.5 seconds, so the script has had
    // its time to write the path.
    expect(await readFile(join(programs, 'opened'), 'utf8')).toBe(path);
  }
  expect(await open('?dir=1')).toMatchObject({ ok: true, path: mods, entries: [{ name: 'demo-1.0', dir: true }] });
  expect(await open('?id=unknown')).toMatchObject({ status: 404 });
  for (const sub of ['..', 'out', 'missing', 'manifest.json']) {
    const refused = await open(`?id=demo&sub=${sub}`);
    expect(refused).toMatchObject({ ok: false, status: 400 });
    // By these words plug-ins know that they should try another name.
    expect(refused.message).not.toMatch(/目录不存在|目录名|Not found|HTTP 404/);
  }
});

test('neither another website nor an endless upload installs anything', async () => {
  const path = '/api/plugins/install?name=demo.zip';
  // A page of another website can send `text/plain` without a preflight, which the type of a zip
  // would need.
  expect(await call('POST', path, plugin('demo', '1'), 'text/plain')).toMatchObject({ status: 415 });
  const status = await new Promise((resolve) => {
    const headers = { 'content-type': 'application/zip' };
    const upload = request(server.url + path, { method: 'POST', headers }, (reply) => {
      resolve(reply.statusCode);
      upload.destroy();
    });
    // The connection may break while data is still being sent, and an error event that nobody
    // listens to would be thrown.
    upload.on('error', () => {});
    const send = () => {
      // Sends 1 MiB at a time until `write` returns false for a full buffer. `drain` goes on from
      // there, until the reply destroys the upload.
      while (!upload.destroyed && upload.write(new Uint8Array(1 << 20)));
    };
    upload.on('drain', send);
    send();
  });
  expect(status).toBe(413);
  expect(await plugins()).toEqual([]);
});

const names = Array.from({ length: 200 }, (_, at) => `${at}.js`);
const large = (version: string) => plugin('demo', version, Object.fromEntries(names.map((name) => [name, version])));
/**
 * One element when all 200 files are of one version, more when versions are mixed.
 */
const texts = async () => new Set(await Promise.all(names.map((name) => readFile(join(mods, 'demo', name), 'utf8'))));

test('an install that the user stops leaves the old plug-in or the new one', async () => {
  const versions = [large('1'), large('2')];
  const start = performance.now();
  await upload('demo.zip', versions[0]!);
  const duration = performance.now() - start;
  // The rounds stop after 0 to 1.1 times the measured duration: if that is 200 ms, after 0, 20, 40
  // and so on up to 220 ms. The cut can thus fall before, into or after the swap.
  for (let round = 0; round < 12; round += 1) {
    await fetch(`${server.url}/api/plugins/install?name=demo.zip`, {
      method: 'POST',
      headers: { 'content-type': 'application/zip' },
      body: versions[(round + 1) % 2]!,
      signal: AbortSignal.timeout(Math.round((duration * round) / 10)),
    }).catch(() => {});
    // The server may still be changing folders, and what is read meanwhile says nothing.
    await vi.waitFor(async () => {
      const { version, installedAt } = await only();
      const found = await texts();
      // Equal times mean that no swap came in between, so the files and the version belong
      // together. Otherwise `waitFor` tries again.
      if ((await only()).installedAt !== installedAt) throw new Error('replaced meanwhile');
      expect(found).toEqual(new Set([version]));
    });
  }
  await vi.waitFor(async () => expect(await readdir(mods)).toEqual(['demo']));
});

test('a server that is killed while it installs leaves the old plug-in or the new one', async () => {
  const versions = [large('1'), large('2')];
  await upload('demo.zip', versions[0]!);
  for (let round = 0; round < 6; round += 1) {
    const uploads = async () => {
      for (;;) for (const each of versions) await upload('demo.zip', each);
    };
    const cut = uploads().catch(() => {});
    await new Promise((wait) => setTimeout(wait, 60 + round * 17));
    await server.kill();
    // The endless uploads end with the first request that fails. If they weren't waited for, they
    // could go on at the restarted server.
    await cut;
    await server.start();
    const { version } = await only();
    expect(await texts()).toEqual(new Set([version]));
    expect(await readdir(mods)).toEqual(['demo']);
  }
});

test('a server that is killed while it unpacks packages from the folder knows them afterwards', async () => {
  const names = Array.from({ length: 12 }, (_, at) => `demo${at}`);
  for (let round = 0; round < 4; round += 1) {
    for (const name of names) await writeFile(join(mods, `${name}-main.zip`), plugin(name, String(round)));
    const cut = list().catch(() => {});
    await new Promise((wait) => setTimeout(wait, 10 + round * 12));
    await server.kill();
    await cut;
    await server.start();
    const { plugins: found, installResults } = await list();
    // A package's record is written before its folder changes, with size 0 and an empty hash. The
    // restarted server thus knows whose plug-in it is, and unpacks the package again instead of
    // refusing it.
    expect(installResults!.filter(({ ok }) => !ok)).toEqual([]);
    expect(found).toHaveLength(names.length);
    for (const name of names) await call('DELETE', `/api/plugins/${name}`);
    expect(await plugins()).toEqual([]);
  }
});
