/*
 * Runs the phone's plug-in requests against a simulated disk and checks what is left on it, also
 * when the app is ended or a server starts between two calls of the shell. The variable `disk`
 * plays the phone's storage: `start` loads `plugins.ts` anew, so what was in memory is gone as
 * after a real start, while the map stays. By default `start` wraps the map that `disk` refers to
 * at that moment, so a test that exchanges the map has to do so before it calls `start`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { wholeFolders } from '../../../common/plugins/folders.ts';
import { zip } from '../../../store/zip.ts';
import { type Disk, endAtEachCall, phoneFiles } from '../../../test/phone-files.ts';
import type { PhonePlugins } from './shell.ts';

/**
 * Hoisted above the imports, so that the shell is there when the imported modules are evaluated.
 * `plugins` is the shell's own object, which `start` fills later.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);
/**
 * Passes a missing file on as undefined, which keeps it apart from an empty one.
 */
const textOf = (bytes?: Uint8Array | null) => bytes && new TextDecoder().decode(bytes);

let disk: Disk;
beforeEach(() => {
  disk = new Map();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** Starts the app on the phone's disk. */
async function start(files = phoneFiles(disk).plugin) {
  // Without this, the import below would return the cached module, whose `opened` still belongs to
  // the former disk.
  vi.resetModules();
  plugins.OstrelFiles = files;
  const { nativePluginsFetch, publishModRoot } = await import('./plugins.ts');
  async function ask(method: string, target: string, body?: BodyInit, signal?: AbortSignal) {
    const reply = await nativePluginsFetch(target, { method, body: body ?? null, signal: signal ?? null });
    return { status: reply.status, ...(await reply.json()) };
  }
  const install = (name: string, body: BodyInit) =>
    ask('POST', `/api/plugins/install?name=${encodeURIComponent(name)}`, body);
  // The lower-case method and the query have to make no difference to the route.
  const list = async () => (await ask('get', '/api/plugins?t=1')).plugins;
  return { ask, install, list, publishModRoot };
}

/**
 * Each of these files holds just the version, so files left over from another version give
 * themselves away.
 */
const FILES = ['index.js', 'lib/a.js', 'lib/deep/b.js'];
const demo = (version: string, more = {}) =>
  zip({
    'manifest.json': JSON.stringify({ id: 'demo', version, capabilities: ['theme'] }),
    ...Object.fromEntries(FILES.map((file) => [file, version])),
    ...more,
  });

test('without a server, plug-ins are installed, replaced whole, read about and deleted', async () => {
  const { ask, install, list } = await start();
  expect(await list()).toEqual([]);
  // Six entries: the manifest, three of `FILES` and the README make 5 files, and `a.exe` is
  // skipped.
  expect(await install('demo-1.0.zip', new Blob([demo('1.0', { 'README.md': '# 说明', 'a.exe': '' })]))).toMatchObject({
    status: 200,
    ok: true,
    id: 'demo',
    files: 5,
    skipped: 1,
  });
  const [first] = await list();
  expect(first).toMatchObject({ id: 'demo', dir: 'demo', version: '1.0', capabilities: ['theme'], hasManifest: true });
  expect(await ask('GET', '/api/plugins/demo/readme')).toMatchObject({ ok: true, name: 'README.md', text: '# 说明' });

  // Installation times are in milliseconds; without a pause, both could be the same.
  await new Promise((later) => setTimeout(later, 2));
  await install('demo.zip', demo('1.0'));
  expect((await list())[0].installedAt).toBeGreaterThan(first.installedAt);
  // The second package has no README, so the first one's must have gone with its folder.
  expect((await ask('GET', '/api/plugins/demo/readme')).message).toContain('没有 README');

  // The id is the same, but the file name isn't the plug-in's: this is refused, while `demo.zip`
  // may replace it.
  expect(await install('other.zip', demo('2'))).toMatchObject({
    status: 500,
    message: expect.stringContaining('已存在'),
  });
  expect(await ask('DELETE', '/api/plugins/demo')).toMatchObject({ ok: true, deleted: 'demo' });
  expect(await ask('DELETE', '/api/plugins/demo')).toMatchObject({ ok: false, code: 'NO_PLUGIN' });
  expect(await list()).toEqual([]);
});

test('what can’t be answered has a status and a reason', async () => {
  const { ask } = await start();
  expect(await ask('POST', '/api/plugins/install?name=a.zip')).toMatchObject({ status: 400, message: '无文件' });
  expect(await ask('POST', '/api/plugins/open-folder')).toMatchObject({ status: 404, ok: false });
  // `decodeURIComponent` throws on `%zz`, which has to become an answer, not a rejection.
  expect(await ask('DELETE', '/api/plugins/%zz')).toMatchObject({ status: 500, ok: false });
  // The id is only compared with what is installed and never made into a path, so `..` finds
  // nothing.
  expect(await ask('DELETE', '/api/plugins/..')).toMatchObject({ status: 500, code: 'NO_PLUGIN' });
  expect(await ask('GET', '/api/plugins', undefined, AbortSignal.abort())).toMatchObject({ status: 500, ok: false });
});

/** The plug-in as the phone's disk has it: its version, if all of its files are there and of that version. */
const versionOnDisk = () => {
  // Contents of '2', '2' and '1' make a set of two, hence a mixture. A missing file adds undefined
  // to the set.
  const found = new Set(FILES.map((file) => textOf(disk.get(`DATA/mods/demo/${file}`))));
  return found.size === 1 ? [...found][0] : 'a mixture';
};

test('an app that is ended at any call of an update has the old plug-in or the new one at its next start', async () => {
  await (await start()).install('demo.zip', demo('1'));
  const outcomes: unknown[] = [];
  await endAtEachCall(
    disk,
    async (plugin) => (await start(plugin)).install('demo.zip', demo('2')),
    async (after, lastCall) => {
      // The second argument below, 1 + (lastCall % 9), runs from 1 to 9: after an end at call 12
      // it is 4. So the tidying is broken off at different points.
      disk = after;
      // The next start is ended, too, while it tidies up.
      void (await start(phoneFiles(disk, 1 + (lastCall % 9)).plugin)).list();
      // The listing above isn't awaited, as an ended app needn't answer. This gives it time to get
      // as far as it can.
      await new Promise((later) => setTimeout(later, 5));

      const installed = await (await start()).list();
      expect(installed, `ended at call ${lastCall}`).toMatchObject([{ version: versionOnDisk() }]);
      expect([...disk.keys()].filter((path) => /\.(scrap|old)-/.test(path))).toEqual([]);
      outcomes.push(versionOnDisk());
    },
  );
  // Both must occur; otherwise no end would have fallen on one of the two sides of the exchange.
  expect(new Set(outcomes)).toEqual(new Set(['1', '2']));
});

test('a server that starts at any moment of an update takes nothing back', async () => {
  await (await start()).install('demo.zip', demo('1'));
  const before = new Map(disk);
  // The number of calls is known only after the first round, so `Infinity` lets the loop begin.
  for (let at = 1, calls = Infinity; at <= calls; at += 1) {
    disk = new Map(before);
    const { plugin, counted } = phoneFiles(disk);
    // The server's view of the disk is opened with another `phoneFiles` than the counted one, on
    // the same map.
    await start();
    const { openAppData } = await import('./app-data.ts');
    const serversDisk = await openAppData();
    const onFailedRecovery = vi.fn();
    const startServer = () => wholeFolders(serversDisk, 'mods', { onFailedRecovery }).recovered;
    // Lets the server's recovery run to its end just before call `at`: for 3, once 2 calls are
    // counted.
    const interrupted = new Proxy(plugin, {
      get: (files, name: 'rename') =>
        typeof files[name] === 'function'
          ? async (given: never) => {
              if (counted.calls === at - 1) await startServer();
              return files[name](given);
            }
          : files[name],
    });
    const { install, list } = await start(interrupted);
    expect(await install('demo.zip', demo('2'))).toMatchObject({ ok: true });
    calls = counted.calls;
    expect(onFailedRecovery).not.toHaveBeenCalled();
    expect([(await list()).length, versionOnDisk()], `before call ${at}`).toEqual([1, '2']);
  }
});

test('the page learns where the plug-ins’ files are, and goes on when the shell can’t tell', async () => {
  Object.assign(globalThis.OstrelShell!, {
    toLoadableUrl: (uri: string) => uri.replace('file://', 'https://app.test'),
  });
  await (await start()).publishModRoot();
  expect(globalThis.__nativeModBase).toBe('https://app.test/DATA/mods/');
  // Cleared, so that the last check can't see the address from the first half.
  globalThis.__nativeModBase = undefined;

  // `getUri` never settles, so only a time limit can end the wait; fake timers let a minute pass
  // at once.
  vi.useFakeTimers();
  const silent = { ...phoneFiles(disk).plugin, getUri: () => new Promise<never>(() => {}) };
  const root = (await start(silent)).publishModRoot();
  await vi.advanceTimersByTimeAsync(60_000);
  await root;
  vi.useRealTimers();
  expect(globalThis.__nativeModBase).toBeUndefined();
  expect(console.warn).toHaveBeenCalledOnce();
});
