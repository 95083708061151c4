/*
 * Builds small archives in memory and checks what `readPackage` makes of them: the id, the files
 * to install, the refused paths, or the message of the error. Nothing is written to disk. Valid
 * packages mostly go through `read`, which turns the bytes back into text for comparison. The
 * damage tests instead overwrite single fields of a finished archive, at offsets that the zip
 * format fixes.
 */
import { expect, test } from 'vitest';
import { zip } from '../../store/zip.ts';
import { idFromFileName, MAX_PACKAGE_BYTES, readPackage } from './package.ts';

const manifest = (id: string) => JSON.stringify({ id });
/**
 * Files come back as pairs of path and text, in archive order, so they can be compared with
 * `Object.entries` of the input.
 */
const read = async (files: Record<string, string | Uint8Array>, fileName = 'demo.zip') => {
  const found = await readPackage(zip(files), fileName);
  return { ...found, files: found.files.map(({ path, data }) => [path, new TextDecoder().decode(data)]) };
};

// A version needs a dot, so "x-2" stays whole, and a character before its dash, so "-1.2" isn't
// cut down to nothing. The " (1)" has to go first, or the version wouldn't stand at the end.
test.each([
  ['x-1.2.zip', 'x'],
  ['my-mod-1.2.3.ZIP', 'my-mod'],
  ['my-mod-1.2.3 (1).zip', 'my-mod'],
  ['my-mod-1.2.0-beta.1.zip', 'my-mod'],
  ['x-2.zip', 'x-2'],
  ['-1.2.zip', '-1.2'],
])('%s holds the plug-in %s', (name, id) => {
  expect(idFromFileName(name)).toBe(id);
});

test('a package is installed without its top folder, and without what could harm', async () => {
  // Backslashes become slashes before the common folder is looked for, so every path here shares
  // `top/`. It is cut off before the paths are checked: `top/../../escaped.js` is judged as
  // `../../escaped.js`.
  const found = await read({
    'top/': '',
    'top\\manifest.json': manifest('other'),
    'top/index.js': '',
    'top/page.html': 'page',
    'top/目录/a.js': 'a',
    'top/run.exe': '',
    'top/RUN.Exe. ': '',
    'top/icon.svg::$DATA': '',
    'top/../../escaped.js': '',
    'top/.. /escaped.js': '',
    '__MACOSX/top/._a.js': '',
  });
  expect(found).toEqual({
    id: 'other',
    name: 'other',
    namedId: 'demo',
    refused: ['run.exe', 'RUN.Exe. ', 'icon.svg::$DATA', '../../escaped.js', '.. /escaped.js'],
    files: [
      ['manifest.json', manifest('other')],
      ['index.js', ''],
      ['page.html', 'page'],
      ['目录/a.js', 'a'],
    ],
  });
  const absolute = await read({ 'C:/a.js': '', '/a.js': '', 'index.js': '' });
  expect(absolute).toMatchObject({ files: [['index.js', '']], refused: ['C:/a.js', '/a.js'] });
});

const lamp = { 'manifest.json': manifest('lamp'), 'index.js': 'lamp' };
const inFolder = (folder: string, files: Record<string, string> = lamp) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [`${folder}/${path}`, text]));

// Only the first common folder is cut off at once; `pluginFolder` finds the deeper one. In the
// whole project, `dist/` and `test/` both hold an `index.js`, but `dist/` wins by its manifest.
// What lies outside it is dropped without counting as refused.
test.each<[string, Record<string, string>]>([
  ['a folder in a folder', inFolder('lamp-main/plugin')],
  ['a whole project', { ...inFolder('lamp-main/dist'), 'lamp-main/README.md': '', 'lamp-main/test/index.js': '' }],
  [
    'a Mac',
    { ...inFolder('灯/lamp'), '灯/.DS_Store': '', '灯/__MACOSX/lamp/._index.js': '', '__MACOSX/灯/._lamp': '' },
  ],
])('the plug-in is found in the package of %s', async (_, files) => {
  expect(await read(files)).toMatchObject({ id: 'lamp', refused: [], files: Object.entries(lamp) });
});

test('whatever else a plug-in’s own folder holds belongs to it', async () => {
  // The manifest in `models/` describes something else. As it isn't at the root, its `entry` is
  // ignored and `index.js` is still what must exist.
  const files = { 'index.js': '', 'models/manifest.json': '{"entry": "a.moc3"}', 'lib/index.js': '' };
  expect((await read(inFolder('a/b', files))).files).toEqual(Object.entries(files));
});

test.each([
  { entry: 'Main.js?v=2' },
  { entry: '.\\lib\\灯.js' },
  { entry: 'プラグイン.js'.normalize('NFD') },
  { entry: 'a%20b.js' },
  { entry: '/mods/demo/main.js' },
])('a plug-in may start with %o', async (said) => {
  // There is no `index.js`, so each case passes only if its own `entry` is matched to one of these
  // files.
  const files = { 'main.js': '', 'lib/灯.js': '', ['プラグイン.js'.normalize('NFD')]: '', 'a b.js': '' };
  const found = await read({ 'manifest.json': JSON.stringify(said), ...files });
  expect(found.files.map(([path]) => path)).toContain('プラグイン.js'.normalize('NFC'));
});

test('a plug-in may bring skills alone', async () => {
  expect((await read({ 'manifest.json': '{}', 'skills/茶/SKILL.md': '' })).files).toHaveLength(2);
});

test('names that Windows wrote in GBK are readable', async () => {
  // The byte 0xf7 can't follow 0xc3 in UTF-8, so the strict decoder throws and `decodeName` falls
  // back to GBK.
  const gbk = zip({ '说明.md': 'text', 'index.js': '' }, (name) =>
    name === 'index.js' ? Buffer.from(name) : Uint8Array.of(0xcb, 0xb5, 0xc3, 0xf7, 0x2e, 0x6d, 0x64),
  );
  expect((await readPackage(gbk, 'demo.zip')).files[0]!.path).toBe('说明.md');
});

const LIMIT = MAX_PACKAGE_BYTES;
// The sizes sit right at the limits: 21 bytes is one less than the shortest end record, and the
// large file exceeds the limit by the one byte of `b.js`. Cutting off 30 bytes removes the whole
// 22-byte end record, so no directory is found. In `100%.js` the lone percent sign can't be
// decoded, so `leadsTo` returns false.
test.each<[string, string, Uint8Array<ArrayBuffer>, string?]>([
  ['不是有效的 zip 文件', 'a few bytes', new Uint8Array(21)],
  ['插件包超过 64MB 上限', 'a large package', new Uint8Array(LIMIT + 1)],
  ['插件解压后超过 64MB 上限', 'a large file', zip({ 'a.js': new Uint8Array(LIMIT), 'b.js': '.' })],
  ['插件名不合法：-1.2.zip', 'no name', zip({ 'a.js': '' }), '-1.2.zip'],
  ['插件名不合法：failed_a.zip', "the name of another one's failure", zip({ 'a.js': '' }), 'failed_a.zip'],
  ['插件名不合法：aux.zip', 'a name that Windows keeps', zip({ 'a.js': '' }), 'aux.zip'],
  ['zip 为空或无法解析', 'no files', zip({})],
  ['zip 为空或无法解析', 'half a download', zip({ 'a.js': 'a', 'b.js': 'b' }).slice(0, -30)],
  ['zip 内没有可用文件', 'only programs', zip({ 'a.exe': '' })],
  ['安装包里没有 index.js', 'a skill', zip({ 'SKILL.md': '' })],
  ['安装包里没有 main.js', 'a source to be built', zip({ 'manifest.json': '{"entry": "main.js"}', 'src/main.ts': '' })],
  [
    '安装包里没有 dist/index.js',
    'a build in another place',
    zip({ 'manifest.json': '{"entry": "dist/index.js"}', 'index.js': '' }),
  ],
  ['安装包里没有 100%.js', 'no address', zip({ 'manifest.json': '{"entry": "100%.js"}', '100%.js': '' })],
  ['安装包里不止一个插件：灯、lamp。', 'two plug-ins', zip({ ...inFolder('灯'), ...inFolder('lamp') })],
])('"%s" is said of %s', async (message, _, bytes, fileName = 'demo.zip') => {
  await expect(readPackage(bytes, fileName)).rejects.toThrow(message);
});

test('whatever differs from what the archive says of it is refused', async () => {
  const whole = zip({ 'index.js': 'a'.repeat(100_000) });
  // The directory's offset is at byte 16 of the 22-byte end record, thus 6 before the end. This
  // holds only while no comment follows that record.
  const directory = new DataView(whole.buffer).getUint32(whole.length - 6, true);
  const spoil = (at: number, write: (view: DataView, at: number) => void) => {
    // Each case damages a fresh copy, so the changes don't add up.
    const spoilt = whole.slice();
    write(new DataView(spoilt.buffer), at);
    return readPackage(spoilt, 'demo.zip');
  };
  const damaged = '安装包已损坏：index.js';
  // A small archive that unpacks to far more than it claims.
  await expect(spoil(directory + 24, (view, at) => view.setUint32(at, 10, true))).rejects.toThrow(damaged);
  await expect(spoil(directory + 16, (view, at) => view.setUint32(at, 1, true))).rejects.toThrow(damaged);
  // The head would lie beyond the archive. The range is checked before reading, so a
  // `PackageError` comes out and not a `RangeError`.
  await expect(spoil(directory + 42, (view, at) => view.setUint32(at, 1e9, true))).rejects.toThrow(damaged);
  // The head takes 30 bytes and the name 8, so byte 40 lies behind both.
  await expect(spoil(40, (view, at) => view.setUint32(at, 0))).rejects.toThrow(damaged);
  await expect(spoil(directory + 8, (view, at) => view.setUint16(at, 1, true))).rejects.toThrow('加了密码');
  // Programs that write as they go leave the sizes in front of the data empty.
  const { files } = await spoil(14, (view, at) => view.setUint32(at + 4, 0));
  // `unpack` takes the sizes from the directory, so the zero at byte 18 of the head changes
  // nothing.
  expect(files[0]!.data).toHaveLength(100_000);
});
