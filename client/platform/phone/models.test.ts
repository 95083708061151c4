/*
 * Runs the models' storage against a disk held in memory, with a stubbed `fetch` that serves only
 * what `shipped` holds. Each call of `start` loads models.ts anew, so its variables are as when
 * the app starts while `disk` keeps its files; that is how the tests imitate a restart. Requests
 * go straight to `nativeLive2dFetch`, and the tests compare its answers and the paths left on the
 * disk.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { zip } from '../../../store/zip.ts';
import { type Disk, endAtEachCall, phoneFiles } from '../../../test/phone-files.ts';
import type { PhonePlugins } from './shell.ts';

/**
 * Hoisted, since the shell must be there before the imports are evaluated. `start` fills this same
 * `plugins` object later.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);

let disk: Disk;
/** The files that come with the page, by their paths below its models. */
let shipped: Record<string, string>;

beforeEach(() => {
  [disk, shipped] = [new Map(), {}];
  globalThis.__nodeModStatic = undefined;
  globalThis.__nativeModelBase = undefined;
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // `completeModel` encodes each part of a path, so the address is decoded before the lookup. An
  // empty file is still found, and a missing manifest gives 404, which `readShipped` takes as no
  // models.
  vi.stubGlobal('fetch', async (address: string) => {
    const content = shipped[decodeURIComponent(address).replace('/live2d/models/', '')];
    return new Response(content ?? null, { status: content === undefined ? 404 : 200 });
  });
});

async function start(files = phoneFiles(disk).plugin) {
  // Without this, a second import would return the same module, with the `root` and `emptied` of
  // the earlier run.
  vi.resetModules();
  plugins.OstrelFiles = files;
  const { nativeLive2dFetch, prepareModels } = await import('./models.ts');
  async function ask(method: string, target: string, body: BodyInit | null = null) {
    const reply = await nativeLive2dFetch(target, { method, body });
    return { status: reply.status, ...(await reply.json()) };
  }
  const list = async () => (await ask('GET', '/api/live2d/models')).models;
  return { ask, list, prepareModels };
}
const inFolder = (folder: string) =>
  [...disk].flatMap(([path, bytes]) => (bytes && path.startsWith(folder) ? path : []));

/**
 * Six entries, of which five arrive: the one that leads out by `..` is dropped. The ending in
 * capitals must be recognised, and `a` comes after `b` here so that the list has to be sorted.
 */
const MODEL = {
  'top/猫.model3.json': '{}',
  'top/b/x.exp3.json': '',
  'top/a.EXP3.json': '',
  'top/m/x.motion3.json': '',
  'top/run.exe': 'kept',
  'top/../../out.js': '',
};

test('a model is uploaded, listed and deleted', async () => {
  const { ask, list } = await start();
  const added = await ask('POST', '/api/live2d/upload', new Blob([zip(MODEL)]));
  expect(added).toMatchObject({ status: 200, ok: true, displayName: '猫', files: 5 });
  expect(await list()).toEqual([
    {
      name: added.modelName,
      modelJson: '猫.model3.json',
      exps: ['a.EXP3.json', 'b/x.exp3.json'],
      motions: ['m/x.motion3.json'],
      vtube: null,
    },
  ]);
  // Drafts lie in another folder of `DATA/`, so this also shows that none was left behind.
  expect(inFolder('DATA/').every((path) => path.startsWith(`DATA/live2d/models/${added.modelName}/`))).toBe(true);
  expect(await ask('DELETE', `/api/live2d/models/${added.modelName}`)).toMatchObject({ ok: true });
  expect(inFolder('DATA/')).toEqual([]);
});

test('names are decoded before a model is deleted, and none leads out of the folder', async () => {
  const { ask } = await start();
  const { plugin } = phoneFiles(disk);
  for (const path of ['live2d/models/小猫/a', 'live2d/b', 'c'])
    await plugin.writeFile({ path, directory: 'DATA', data: '', recursive: true });
  // The route is matched while names are still encoded, so `..%2Fb` passes as one part and becomes
  // `../b` only by decoding. The check must come after that.
  for (const name of ['..', '%2e%2e', '.', '..%2Fb', '%2e%2e%2f%2e%2e%2fc', '..%5Cb', '小猫%2Fa'])
    expect(await ask('DELETE', `/api/live2d/models/${name}`), name).toMatchObject({ status: 404 });
  // A proper name gets as far as the rename, which fails for want of the folder: hence 500 and not
  // 404.
  expect(await ask('DELETE', '/api/live2d/models/none')).toMatchObject({ status: 500, ok: false });
  expect(inFolder('DATA/')).toHaveLength(3);
  expect(await ask('DELETE', `/api/live2d/models/${encodeURIComponent('小猫')}`)).toMatchObject({ deleted: '小猫' });
  expect(inFolder('DATA/')).toEqual(['DATA/live2d/b', 'DATA/c']);
});

test.each<[string, BodyInit | null, string]>([
  ['nothing', null, '无文件'],
  ['no archive', 'text', 'zip 为空或无法解析'],
  ['no model', zip({ 'a.txt': '' }), 'zip 内没有 .model3.json（需 Cubism3 模型）'],
])('an upload of %s is refused', async (_, body, message) => {
  const { ask } = await start();
  expect(await ask('POST', '/api/live2d/upload', body)).toMatchObject({ status: 400, ok: false, message });
});

test('models that come with the page are listed at once, then copied, each file whole even if the app is ended', async () => {
  const files = ['cat.model3.json', '贴图/a b.png', 'large.moc3'];
  shipped = Object.fromEntries(files.map((file) => [`猫/${file}`, `content of ${file}`]));
  // Without sizes, half a file couldn't be told from a whole one, so the result depends on writing
  // beside the place first. The `./` is cut off, and the null is skipped.
  shipped['manifest.json'] = JSON.stringify({
    models: [{ name: '猫', files: files.map((file) => `./${file}`) }, null],
  });
  expect(await (await start()).list()).toMatchObject([{ name: '猫', bundled: true }]);

  await endAtEachCall(
    disk,
    async (plugin) => (await start(plugin)).prepareModels(),
    async (after, lastCall) => {
      disk = after;
      const { list, prepareModels } = await start();
      await prepareModels();
      // The copy in the app's folder hides the shipped model of the same name, so `bundled` is
      // gone.
      expect(await list()).toEqual([expect.not.objectContaining({ bundled: true })]);
      const copied = inFolder('DATA/').map((path) => [path, new TextDecoder().decode(disk.get(path)!)]);
      expect(copied.toSorted(), `ended at call ${lastCall}`).toEqual(
        files.map((file) => [`DATA/live2d/models/猫/${file}`, `content of ${file}`]).toSorted(),
      );
    },
  );
});

test('a model whose upload is cut off never appears', async () => {
  const counts = new Set<number>();
  await endAtEachCall(
    disk,
    async (plugin) => (await start(plugin)).ask('POST', '/api/live2d/upload', zip(MODEL)),
    async (after) => {
      disk = after;
      // Listing opens the models' folder, which first empties the workplace, so a draft cut off
      // midway isn't counted.
      await (await start()).list();
      counts.add(inFolder('DATA/').length);
    },
  );
  // A set keeps the order of first insertion: no files at first, then all five, with no number
  // between.
  expect([...counts]).toEqual([0, 5]);
});

test.each([
  ['data\\live2d/', 'file:///DATA/data/live2d/'],
  ['../elsewhere', undefined],
])('the server names %s as the models’ folder', async (relPath, base) => {
  // `data\live2d/` becomes `data/live2d`; a path with `..` ends the preparation before an address
  // is published.
  globalThis.__nodeModStatic = [{ url: '/live2d/models', relPath }];
  await (await start()).prepareModels();
  expect(globalThis.__nativeModelBase).toBe(base);
});
