/*
 * Runs backups between devices that answer over HTTP: a test fills one device, takes its backup
 * with `backupOf`, sends it to another with `restore` or `sendBackup`, and compares what the
 * routes and the data folder show afterwards. `everything` takes the snapshot that both sides are
 * compared by. For files that must be refused, `unpacked` takes a backup apart, and `packed` and
 * `withSql` put it together again with one thing changed. Tests of uploads and exports under way
 * poll the names in the data folder that begin with a dot, so those names are part of what is
 * tested. Tests of other pages read the event stream through `listen`.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { fingerprint } from '../../common/fingerprint.ts';
import { folderFor } from '../../common/plugins/ids.ts';
import { readZip } from '../../common/plugins/zip.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { zip } from '../../store/zip.ts';
import { backupOf, type Device, device, get, post, remember, restore, sendBackup, texts } from '../../test/devices.ts';

/**
 * Keys of whole records in the store. `device` is given a record under its key, while pages that
 * ask for parts address pieces of it, such as `ostrel_open_conversations/t/messages/二` further
 * down.
 */
const TALKS = 'ostrel_open_conversations';
const SECRETS = 'didevurude_open_api_secrets';
const SETTINGS = 'ostrel_open_settings';

/**
 * From a path inside the backup, such as `mods/demo/index.js`, to the unpacked bytes.
 */
type Files = Record<string, Uint8Array<ArrayBuffer>>;

/**
 * Reads a folder and its subfolders into one object, from relative path to text. Empty folders
 * leave no trace in it, so a test that cares about them has to list the folder itself.
 */
async function filesIn(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // A symbolic link isn't a directory either, so it is listed, and `readFile` then gives the text
  // of the file that it leads to.
  const files = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
  // Cuts off the folder and the separator after it: in `/x/mods`, the file `/x/mods/demo/index.js`
  // becomes `demo/index.js`. Two devices with different data folders can so be compared.
  const read = async (file: string) => [file.slice(folder.length + 1), await readFile(file, 'utf8')];
  // Sorting comes before reading, so the order of the keys follows the paths and not which file
  // was read first. The test of plug-in files that clash relies on it.
  return Object.fromEntries(await Promise.all(files.toSorted().map(read)));
}

/** All that a backup should bring back. */
const everything = async (on: Device) => ({
  values: (await get(on, ROUTES.store)).data,
  memory: (await get(on, ROUTES.memoryCore)).core,
  vectors: (await get(on, `${ROUTES.memoryIndex}?fingerprint=m`)).items,
  mods: await filesIn(join(on.dataDir, 'mods')),
  skills: await filesIn(join(on.dataDir, 'skills')),
});

/**
 * A message has its text as its id, so the same text in two conversations of the same id counts as
 * the same message. `talk('t', '一', '二')` and `talk('t', '一')` therefore share one message and
 * differ by one.
 */
const talk = (id: string, ...said: string[]) => ({ id, title: id, messages: said.map((text) => ({ id: text, text })) });
/**
 * Unless a content is given, the id is the content too, which lets a test change an entry's text
 * and keep its id.
 */
const diary = (id: string, content = id) => ({ id, date: '2026年1月1日', content, essences: [] });

/**
 * One value of each shape: a list of records, among them a conversation without messages, an
 * object, an object that holds JSON inside a string, a plain text, and a text that is no JSON and
 * has a NUL and a character of two UTF-16 units. The last one shows whether texts survive
 * unchanged.
 */
const VALUES = {
  [TALKS]: [talk('雾港', '你好', '喝茶'), { ...talk('空'), modelPair: { providerId: 'p' } }],
  [SETTINGS]: { chatProviders: [{ id: 'p', name: '我的' }], fontSize: 14 },
  [SECRETS]: { chatProviderKeys: '{"p":"sk-1"}' },
  ostrel_theme: 'dark',
  ostrel_plugin_pet: '不是 JSON \u0000 😀',
};
/**
 * The plug-in `demo` names its own id and has an empty file. `我的插件` has no manifest, so its id has
 * to come from its folder, and after a restore it lies in a folder named `mod-…`. That is why
 * tests compare its contents, or put the old name back first.
 */
const FILES = {
  'mods/demo/manifest.json': '{"id":"demo","version":"1.0"}',
  'mods/demo/index.js': '1',
  'mods/demo/empty.css': '',
  'mods/我的插件/index.js': '中文',
  'skills/泡茶/SKILL.md': '---\nname: 泡茶\n---\n先烧水。',
  'skills/泡茶/表.csv': 'a,b',
};

/** A device with everything that a person can have. */
async function fullDevice() {
  const full = await device(VALUES, FILES);
  // One diary entry and one promise, which are the two `memoryEntries` that the first test counts.
  await remember(full, { diary: [diary('d1')], promise: ['去看海'] });
  const items = [{ id: 'd1', h: 'h', v: 'AAAA' }];
  await post(full, `${ROUTES.memoryIndex}/upsert`, { fingerprint: 'm', dims: 3, items });
  return full;
}

// Restores the same backup three times onto one device: merged into nothing, in place of itself,
// and merged into itself. The expectations are the same each time, so an import that doubled or
// lost a record on the second run would show up here.
test('everything comes back on an empty server, equal in every record, and again', async () => {
  const from = await fullDevice();
  // Since `filesIn` reads through the link, the text `1` is expected twice after the restore, once
  // for `index.js` and once for `link.js`.
  await symlink('index.js', join(from.dataDir, 'mods/demo/link.js'));
  const phoneKeys = { 'x-ostrel-secrets': '{"searchApiKey_tavily":"\\u5bc6\\u94a5"}' };
  const backup = await backupOf(from, phoneKeys);
  const before = await everything(from);
  // The snapshot was taken after the backup. The key from the header must be in the backup, as the
  // restore below shows, but must not have been stored on the device that made it.
  expect(before.values).not.toHaveProperty([SECRETS], expect.stringContaining('密钥'));

  const to = await device();
  for (const mode of ['merge', 'replace', 'merge']) {
    expect(await restore(to, backup, mode)).toEqual({ status: 200, ok: true });
    const { values, mods, ...rest } = await everything(to);
    expect(rest).toEqual({ vectors: before.vectors, memory: before.memory, skills: before.skills });
    // This record is compared on its own because it has gained the key from the header. Below, it
    // is blanked on both sides so that the remaining values can be compared as they are.
    expect(JSON.parse(values[SECRETS])).toEqual({ chatProviderKeys: '{"p":"sk-1"}', searchApiKey_tavily: '密钥' });
    expect({ ...values, [SECRETS]: '' }).toEqual({ ...before.values, [SECRETS]: '' });
    // A plug-in without an id has one from its folder's name, and keeps it.
    const { plugins } = await get(from, ROUTES.plugins);
    expect((await get(to, ROUTES.plugins)).plugins.map(({ id }: { id: string }) => id)).toEqual(
      plugins.map(({ id }: { id: string }) => id),
    );
    // Contents only, without paths, because the folder of the plug-in without a manifest has
    // another name after the restore.
    expect(Object.values(mods).toSorted()).toEqual(Object.values(before.mods).toSorted());
  }
  expect(await get(to, ROUTES.dataInfo)).toMatchObject({
    dir: to.dataDir,
    counts: { characters: 1, conversations: 2, memoryEntries: 2, mods: 2, skills: 1 },
  });
  // Names with a dot in front belong to work in progress. None may remain after three imports, and
  // the folder of skills may hold nothing besides the skill itself.
  const left = (await readdir(to.dataDir)).filter((name) => name.startsWith('.'));
  expect([left, await readdir(join(to.dataDir, 'skills'))]).toEqual([[], ['泡茶']]);
});

test('password, logins, certificate, logs, the browser’s profile and deleted texts are in no backup', async () => {
  const from = await device(VALUES, { 'browser/Default/Cookies': 'c', 'logs/old.log': 'l', ...FILES });
  await writeFile(join(from.dataDir, 'config.json'), '{"passwordHash":"h"}');
  // Five characters 5,000 times make 25,000, enough to fill many pages of the database. SQLite can
  // leave deleted content in pages that it has marked as free, so writing and deleting such a text
  // shows whether the copy in the backup still carries it.
  await post(from, ROUTES.store, { data: { ostrel_plugin_diary: '不要留下。'.repeat(5000) } });
  await post(from, ROUTES.store, { data: { ostrel_plugin_diary: null } });
  const files = await unpacked(await backupOf(from));
  // Puts the readable name back in place of `mod-…`, so that the list can be compared with the
  // keys of `FILES`.
  const paths = Object.keys(files).map((path) => path.replace(/mod-\w+/, '我的插件'));
  // An exact list and not a check for certain names, so a new file in the data folder that slips
  // into backups fails here too.
  expect(paths.toSorted()).toEqual([...Object.keys(FILES), 'backup.json', 'ostrel.sqlite'].toSorted());
  // Searches the raw bytes of the database and not its tables, as a deleted text would no longer
  // be found by a query.
  expect(Buffer.from(files['ostrel.sqlite']!).includes('不要留下。')).toBe(false);
});

/**
 * `more` is spread last and may replace the name, but the id as well if it has one.
 */
const card = (id: string, more = {}) => ({ id, name: id, ...more });

// Each row has what this device holds, what the backup holds, and what a merge must give. After
// `replace` the result is the backup's value itself, so the rows don't repeat it. For example,
// conversation `a` was changed here on 1 March and in the backup on 1 February, and keeps March.
// `b` has January here and takes February.
test.each<[what: string, key: string, ours: unknown, theirs: unknown, merged: unknown]>([
  [
    'a conversation keeps later messages of this device',
    TALKS,
    [talk('t', '一', '二', '只在这里'), talk('只在这里')],
    [{ ...talk('t', '一', '二'), title: '备份里的' }, talk('只在备份里')],
    [{ ...talk('t', '一', '二', '只在这里'), title: '备份里的' }, talk('只在这里'), talk('只在备份里')],
  ],
  [
    'a conversation is as late as on the device where it went on last',
    TALKS,
    [
      { ...talk('a'), updatedAt: '2026-03-01T08:00:00.000Z' },
      { ...talk('b'), updatedAt: '2026-01-01T08:00:00.000Z' },
    ],
    ['a', 'b'].map((id) => ({ ...talk(id), updatedAt: '2026-02-01T08:00:00.000Z' })),
    [
      { ...talk('a'), updatedAt: '2026-03-01T08:00:00.000Z' },
      { ...talk('b'), updatedAt: '2026-02-01T08:00:00.000Z' },
    ],
  ],
  [
    'a member that the backup’s record lacks goes',
    TALKS,
    [{ ...talk('t'), isPinned: true, modelPair: { providerId: 'x', model: 'm' } }],
    [{ ...talk('t'), modelPair: { providerId: 'y' } }],
    [{ ...talk('t'), modelPair: { providerId: 'y' } }],
  ],
  [
    'a conversation stays summarised as far as it was on either device',
    TALKS,
    [{ ...talk('t'), summarisedTo: 'id_mjk1' }, { ...talk('u'), summarisedTo: 'id_mjk1' }, talk('v')],
    [{ ...talk('t'), summarisedTo: 'id_mjk0' }, talk('u'), { ...talk('v'), summarisedTo: 'id_mjk1' }],
    ['t', 'u', 'v'].map((id) => ({ ...talk(id), summarisedTo: 'id_mjk1' })),
  ],
  [
    'services are joined by their ids',
    SETTINGS,
    { chatProviders: [{ id: 'a', name: '旧' }, { id: 'b' }], fontSize: 14, darkMode: true },
    { chatProviders: [{ id: 'a', name: '新' }, { id: 'c' }], fontSize: 18 },
    { chatProviders: [{ id: 'a', name: '新' }, { id: 'b' }, { id: 'c' }], fontSize: 18, darkMode: true },
  ],
  [
    'a service without a key in the backup keeps the one that it has here',
    SECRETS,
    { chatProviderKeys: '{"a":"1","b":"2"}', searchApiKey_tavily: 's' },
    { chatProviderKeys: '{"a":"3","b":"","c":"4"}', searchApiKey_tavily: '' },
    { chatProviderKeys: '{"a":"3","b":"2","c":"4"}', searchApiKey_tavily: 's' },
  ],
  [
    'an achievement keeps its earliest time and its text',
    'ostrel_achievements',
    { items: { first: { unlockedAt: '2026-01-01', detail: '这里' }, own: { unlockedAt: '2026-03-01', detail: '' } } },
    { items: { first: { unlockedAt: '2026-02-01', detail: '' } } },
    { items: { first: { unlockedAt: '2026-01-01', detail: '这里' }, own: { unlockedAt: '2026-03-01', detail: '' } } },
  ],
  [
    'cards are whole records',
    'ostrel_open_character_cards',
    [card('a', { prompt: '旧', extra: { x: 1 } }), card('b')],
    [card('a', { prompt: '新' }), card('c')],
    [card('a', { prompt: '新' }), card('b'), card('c')],
  ],
  [
    'folders',
    'ostrel_open_categories',
    [card('a'), card('b')],
    [card('a', { name: '新' })],
    [card('a', { name: '新' }), card('b')],
  ],
  ['favourites', 'ostrel_open_favorites', [card('a')], [card('b')], [card('a'), card('b')]],
  ['a plain text', 'ostrel_theme', 'dark', 'light', 'light'],
])('merged or replaced: %s', async (_, key, ours, theirs, merged) => {
  const from = await device({ [key]: theirs });
  const backup = await backupOf(from);
  // The plain JSON reply of the store route is accepted as a backup as well. Both forms go through
  // the same expectations and must lead to the same values.
  const older = Buffer.from(JSON.stringify(await get(from, ROUTES.store)));
  const to = await device({ [key]: ours, ostrel_plugin_pet: '只在这里' });
  const read = async () => {
    const { data } = await get(to, ROUTES.store);
    // A plain text such as `dark` would make `JSON.parse` throw, so it is compared as it is.
    return [typeof theirs === 'string' ? data[key] : byId(JSON.parse(data[key])), data.ostrel_plugin_pet];
  };
  for (const form of [backup, older]) {
    // The round before ended with `replace`, which removed the plug-in's value and this device's
    // records. Without setting both again, the second form would be merged into the backup's own
    // data.
    await post(to, ROUTES.store, { data: texts({ [key]: ours, ostrel_plugin_pet: '只在这里' }) });
    expect(await restore(to, form)).toMatchObject({ ok: true });
    expect(await read()).toEqual([byId(merged), '只在这里']);
    expect(await restore(to, form, 'replace')).toMatchObject({ ok: true });
    // A value that the backup doesn't have survives a merge, but is gone after `replace`.
    expect(await read()).toEqual([byId(theirs), undefined]);
  }
});

test.each(['merge', 'replace'])(
  'nothing that she was doing when a backup was made is under way after it (%s)',
  async (mode) => {
    // The backup is made while the answer `做` is still being worked on, and the other device
    // already has the message after it.
    const underWay = { messageId: '做', page: 'p', doing: '', done: [] };
    const backup = await backupOf(await device({ [TALKS]: [{ ...talk('t', '做'), underWay }] }));
    const to = await device({ [TALKS]: [talk('t', '做', '好了')] });
    expect(await restore(to, backup, mode)).toMatchObject({ ok: true });
    const [stored] = JSON.parse((await get(to, ROUTES.store)).data[TALKS]);
    // `underWay` is gone in both modes. Merging keeps the later message `好了`, and replacing leaves
    // the one message that the backup has.
    expect(stored).toEqual(mode === 'merge' ? talk('t', '做', '好了') : talk('t', '做'));
  },
);

// Both devices share some records and differ in others, so that counts of what would be lost can
// be told apart from counts of what is there.
test('before a backup takes the place of everything, the user can learn what it lacks', async () => {
  const cards = 'ostrel_open_character_cards';
  const to = await device({
    [TALKS]: [talk('t', '一', '二', '三'), talk('只在这里', '一')],
    [cards]: [card('a'), card('b')],
    [SECRETS]: { chatProviderKeys: '{"p":"1","q":"2"}', searchApiKey_tavily: '3' },
    ostrel_user_profile: { name: '我', avatar: '' },
    [SETTINGS]: { model: 'no key' },
  });
  await remember(to, { diary: [diary('d1'), diary('d2')], promise: ['去看海'] });
  const from = await device({
    [TALKS]: [talk('t', '一', '二'), talk('只在备份里')],
    [cards]: [card('b')],
    [SECRETS]: { chatProviderKeys: '{"p":"4"}' },
    ostrel_user_profile: { name: '', avatar: '' },
  });
  await remember(from, { diary: [diary('d1', '改过')] });
  const before = await everything(to);
  // Asks for the losses without importing, and drops the kinds whose count is zero, so that an
  // expectation names just what is really lost.
  const lossesBy = async (body: Uint8Array<ArrayBuffer>) => {
    const headers = { 'content-type': 'application/octet-stream' };
    const { losses } = await (await fetch(to.url + ROUTES.dataLosses, { method: 'POST', headers, body })).json();
    return Object.fromEntries(Object.entries(losses).filter(([, count]) => count));
  };
  // The conversation `只在这里` counts as one conversation, and its message isn't counted again; the
  // one lost message is `三` of `t`. Card `a` is missing and the backup's profile is empty. The
  // keys are three because `p` has another value in the backup, and `q` and the search key are
  // absent.
  const values = { conversations: 1, messages: 1, characters: 1, profiles: 1, keys: 3 };
  // `d2` and the promise are missing. `d1` is there under its id with another text, which doesn't
  // count as a loss.
  expect(await lossesBy(await backupOf(from))).toEqual({ ...values, memoryEntries: 2 });
  // The plain JSON form has no memory in it, so nothing is said of memory entries, though this
  // device has three.
  expect(await lossesBy(new Uint8Array(Buffer.from(JSON.stringify(await get(from, ROUTES.store)))))).toEqual(values);
  // A device's own backup lacks nothing.
  expect(await lossesBy(await backupOf(to))).toEqual({});
  // Asking three times may neither change the data nor leave an unpacked upload behind.
  expect([await everything(to), (await readdir(to.dataDir)).filter((name) => name.startsWith('.'))]).toEqual([
    before,
    [],
  ]);
});

test('a backup that a page has sent for a look waits for the import, unless the page has left', async () => {
  // Fifty million spaces pack into little but take a while to unpack. That leaves time for signs
  // of life during the import, and for catching the second upload in the middle of its unpacking.
  const big = { 'skills/泡茶/SKILL.md': ' '.repeat(50_000_000) };
  const body = await backupOf(await device({ ostrel_theme: 'light' }, big));
  const to = await device({ ostrel_theme: 'dark' });
  const look = { method: 'POST', headers: { 'content-type': 'application/octet-stream' } };
  // With `keep`, the reply names the upload, which stays on the server. The import below sends
  // this name and no body.
  const { backup } = await (await fetch(`${to.url}${ROUTES.dataLosses}?keep`, { ...look, body })).json();
  expect((await everything(to)).values.ostrel_theme).toBe('dark');
  // Listening begins before the import, since messages sent earlier than that wouldn't be heard.
  const read = await listen(to, 'parts=1&alive=1');
  expect(await sendBackup(to, null, { backup })).toEqual({ status: 200, ok: true });
  // Pages give up on a server that has been silent since their request.
  expect(await read('memory-change')).toMatch(/"alive".+"alive".+"store-change"/s);
  expect(await everything(to)).toMatchObject({
    values: { ostrel_theme: 'light' },
    skills: { '泡茶/SKILL.md': expect.any(String) },
  });
  // A kept backup can be used once; after its import the name leads to nothing, and the answer is
  // 410.
  expect(await sendBackup(to, null, { backup })).toMatchObject({ status: 410 });

  // Destroying a request raises an error event, which would end the test run if nobody listened to
  // it.
  const left = request(`${to.url}${ROUTES.dataLosses}?keep`, look).on('error', () => {});
  left.end(body);
  const unpacked = async () =>
    (await readdir(to.dataDir, { recursive: true })).filter((name) => /^\.upload/.test(name));
  // A database inside the upload's folder shows that unpacking has begun. Leaving any earlier
  // would test a broken upload and not a backup that nobody waits for any more.
  await expect.poll(unpacked, { interval: 1 }).toContainEqual(expect.stringMatching(/sqlite$/));
  left.destroy();
  await expect.poll(unpacked).toEqual([]);
});

test('never more than one backup waits, and the next one finds its room', async () => {
  const body = await backupOf(await device({}, { 'mods/demo/index.js': '1' }));
  const to = await device();
  const uploads = async () => (await readdir(to.dataDir)).filter((name) => name.startsWith('.upload-'));
  const headers = { 'content-type': 'application/octet-stream' };
  // Sends the first 100 bytes and leaves the request open, which holds an upload on the server in
  // its unfinished state for as long as the test needs.
  const begin = (path: string) => {
    const sent = request(to.url + path, { method: 'POST', headers }).on('error', () => {});
    sent.write(body.subarray(0, 100));
    return sent;
  };
  const asking = begin(`${ROUTES.dataImport}?mode=merge`);
  await expect.poll(uploads).toHaveLength(1);
  await fetch(`${to.url}${ROUTES.dataLosses}?keep`, { method: 'POST', headers, body });
  // One folder belongs to the import that is still arriving, the other to the backup that waits.
  // The two kinds don't get in each other's way.
  expect(await uploads()).toHaveLength(2);
  asking.end(body.subarray(100));
  await once(asking, 'response');
  // The finished import clears away its own folder and leaves the waiting one alone.
  await expect.poll(uploads).toHaveLength(1);

  const [waiting] = await uploads();
  const next = begin(`${ROUTES.dataLosses}?keep`);
  // Exactly one folder, and not the one from before: the new upload has taken the place of the
  // waiting backup while it is itself still arriving. An array with one element checks both the
  // number and the name.
  await expect.poll(uploads).toEqual([expect.not.stringContaining(waiting!)]);
  next.destroy();
  await expect.poll(uploads).toEqual([]);
});

test('a backup is restored with `curl -T`, which names no type', async () => {
  const to = await device({});
  const backup = await backupOf(await device({ [TALKS]: [talk('t', '一')] }));
  // `fetch` sets no content type for a body of bytes, and PUT is the method that `curl -T` uses.
  const reply = await fetch(`${to.url}${ROUTES.dataImport}?mode=replace`, { method: 'PUT', body: backup });
  expect(await reply.json()).toEqual({ ok: true });
  expect(JSON.parse((await everything(to)).values[TALKS])).toHaveLength(1);
});

test.for(['losses?keep', 'import?mode=merge'])(
  'a backup for which the disk has no room is refused before it has been sent: %s',
  async (path) => {
    const to = await device({});
    // The length announces 10^15 bytes, and two are sent. The answer can thus depend only on the
    // announcement, and it has to come while the request is still open.
    const headers = { 'content-type': 'application/octet-stream', 'content-length': 1e15 };
    const upload = request(`${to.url}/api/data/${path}`, { method: 'POST', headers }).on('error', () => {});
    upload.write('PK');
    const [reply] = await once(upload, 'response');
    expect([reply.statusCode, await json(reply)]).toEqual([507, expect.objectContaining({ code: 'DISK_FULL' })]);
    upload.destroy();
  },
);

/** Two devices may have begun their lists at the same place, and then the ids decide. */
const byId = (value: unknown) =>
  Array.isArray(value) && value[0]?.id ? Object.fromEntries(value.map((record) => [record.id, record])) : value;

test('memory, plug-ins and skills are merged one by one, and a backup’s plug-in replaces the folder that holds it', async () => {
  const backup = await backupOf(await fullDevice());
  // The plug-in `demo` lies here in a folder of another name, and the skill `泡茶` has a file that
  // the backup lacks. `only-here` and `a~b` have no counterpart in the backup at all.
  const own = {
    'mods/另一个文件夹/manifest.json': '{"id":"demo","version":"2.0"}',
    'mods/only-here/index.js': '',
    'skills/泡茶/只在这里.md': '',
    'skills/a~b/SKILL.md': '---\nname: 波浪\n---\n',
  };
  // Merging joins the two texts of `d1`, the backup's first, and keeps the entry that exists only
  // here. Replacing leaves the backup's entry alone.
  for (const [mode, memories] of [
    ['merge', [diary('d1', 'd1；旧'), diary('只在这里')]],
    ['replace', [diary('d1')]],
  ] as const) {
    const to = await device({}, own);
    await remember(to, { diary: [diary('d1', '旧'), diary('只在这里')] });
    await restore(to, backup, mode);
    const { memory, mods, skills } = await everything(to);
    expect(memory.diary.map(({ id, content }: Record<string, string>) => [id, content])).toEqual(
      memories.map(({ id, content }) => [id, content]),
    );
    // `only-here` is expected in both modes: even `replace` removes no plug-in that the backup
    // doesn't have.
    expect(Object.keys(mods).map((path) => path.replace(/mod-\w+/, '我的插件'))).toEqual(
      expect.arrayContaining(['demo/index.js', 'only-here/index.js', '我的插件/index.js']),
    );
    expect(Object.keys(mods)).not.toContain('另一个文件夹/manifest.json');
    // A skill is exchanged as a whole, so `只在这里.md` is gone in both modes, whereas the skill `a~b`
    // stays.
    expect(Object.keys(skills).toSorted()).toEqual(['a~b/SKILL.md', '泡茶/SKILL.md', '泡茶/表.csv']);
    // The name `a~b` has the mark that the server uses itself.
    expect(await restore(to, await backupOf(to), mode)).toMatchObject({ ok: true });
    expect((await everything(to)).skills).toEqual(skills);
  }
});

test.each(['merge', 'replace'])(
  'what the user has been reminded of since a backup doesn’t come again with it: %s',
  async (mode) => {
    // Times are in milliseconds and relative to one reading of the clock, so that the sums below
    // come out exactly.
    const [now, hour] = [Date.now(), 60 * 60_000];
    const task = (id: string, nextAt: number, intervalMs = 0) => ({
      id,
      content: id,
      intervalMs,
      nextAt,
      createdAt: 1,
    });
    const daily = task('每天', now - hour, 24 * hour);
    // The backup holds one task that was due an hour ago, one that is due in an hour, and a daily
    // one that was due an hour ago.
    const on = await device({ ostrel_open_tasks: [task('说过了', now - hour), task('取消了', now + hour), daily] });
    const backup = await backupOf(on);
    // The daily task after its reminder: an hour before now plus 24 hours is 23 hours from now.
    const next = { ...daily, nextAt: now + 23 * hour };
    await post(on, ROUTES.store, { data: texts({ ostrel_open_tasks: [next] }) });
    await restore(on, backup, mode);
    // The single task whose time has passed stays away, since this device no longer has it. The
    // one still to come returns with the backup, and the daily one keeps its later time, so it
    // doesn't remind twice.
    expect(JSON.parse((await everything(on)).values.ostrel_open_tasks)).toEqual([task('取消了', now + hour), next]);

    // Nobody has heard of them there.
    const other = await device();
    await restore(other, backup, mode);
    expect(JSON.parse((await everything(other)).values.ostrel_open_tasks)).toHaveLength(3);
  },
);

test('a plug-in whose id can’t name a folder on every system comes back, in place of the one here', async () => {
  // Windows reserves the name `aux`, so no folder can have it there. The plug-in lies in `sound`
  // and has this id from its manifest alone.
  const aux = (version: string) => ({ 'mods/sound/manifest.json': JSON.stringify({ id: 'aux', version }) });
  const to = await device({}, aux('2'));
  expect(await restore(to, await backupOf(await device({}, aux('1'))))).toMatchObject({ ok: true });
  const folders = Object.keys((await everything(to)).mods);
  // One folder is left, so the backup's plug-in was matched by its id and took the place of
  // `sound`. The version 1 below confirms whose files they are.
  expect(folders).toEqual([expect.stringMatching(/^mod-\d+\/manifest\.json$/)]);
  expect((await get(to, ROUTES.plugins)).plugins).toMatchObject([{ id: 'aux', version: '1' }]);
});

test('a plug-in whose folder can’t be replaced doesn’t keep back the others', async () => {
  const backup = await backupOf(await fullDevice());
  // The folder `demo` is taken by the plug-in `other`, while the plug-in `demo` lies in `old`. The
  // backup's `demo` thus collides by folder with one and by id with the other.
  const taken = { 'mods/demo/manifest.json': '{"id":"other"}', 'mods/old/manifest.json': '{"id":"demo"}' };
  const to = await device({}, taken);
  expect(await restore(to, backup)).toMatchObject({ ok: true });
  const { plugins } = await get(to, ROUTES.plugins);
  // The import counts as done, and the backup's plug-in without a manifest has arrived although
  // `demo` was in trouble. `other` has not been overwritten.
  expect(plugins.map(({ id }: { id: string }) => id.replace(/-\d+/, '')).toSorted()).toEqual(['demo', 'mod', 'other']);
});

test('other pages load everything anew, and what they had kept back for older data is not written over it', async () => {
  const to = await device({ ostrel_theme: 'dark', [TALKS]: [talk('t', '一')] });
  // The page that imports, another page, and a client that doesn't ask for parts and gets whole
  // values.
  const events = await Promise.all(
    ['client=importer&parts=1', 'client=other&parts=1', 'client=plugin'].map((query) => listen(to, query)),
  );
  // Taken before the import, to ask afterwards what has changed since then.
  const { rev } = await get(to, `${ROUTES.store}?parts=0`);
  const backup = await backupOf(await device({ ostrel_theme: 'light' }));
  await restore(to, backup, 'replace', 'importer');
  // Goes to all three listeners and comes last, so each of them can read up to it and then count
  // what came before.
  await post(to, ROUTES.store, { data: { ostrel_plugin_last: '1' } });
  const heard = await Promise.all(events.map((read) => read('ostrel_plugin_last')));
  // The importing page hears this last change alone, as the reply to its request told it of the
  // import. The others hear two more messages.
  expect(heard.map((text) => text.match(/"type":"[^"]+"/g)?.length)).toEqual([1, 3, 3]);
  // A page that works with parts gets no data but the hint that something has changed, and loads
  // anew. The client without parts gets the new values themselves.
  expect(heard[1]).toContain('{"type":"store-change","data":{},"from":"importer"}');
  expect(heard[2]).toContain('"ostrel_theme":"light"');
  // A revision from before the import can't be brought up to date by single parts, so the store
  // sends everything.
  expect(await get(to, `${ROUTES.store}?parts=${rev}`)).toMatchObject({ whole: true });

  // What a page had kept back while the import ran: a theme based on the old value `dark`, and a
  // message for a conversation that no longer exists.
  const staged = {
    parts: true,
    data: { ostrel_theme: 'mine', [`${TALKS}/t/messages/二`]: '2 {"id":"二"}' },
    bases: { ostrel_theme: [fingerprint('dark')] },
  };
  // Both come back as late, with what the store has now: `light` for the theme, and null for the
  // message, whose conversation is gone.
  expect(await post(to, ROUTES.store, staged)).toMatchObject({
    late: { ostrel_theme: 'light', [`${TALKS}/t/messages/二`]: null },
  });
});

test('nothing stays on the disk of a backup whose receiver has left before it was ready', async () => {
  const from = await device();
  const asked = request(from.url + ROUTES.dataExport).on('error', () => {});
  asked.end();
  const kept = async () => (await readdir(from.dataDir)).filter((name) => name.startsWith('.export-'));
  // The folder exists for a short time only, so the poll looks every millisecond.
  await expect.poll(kept, { interval: 1 }).toHaveLength(1);
  asked.destroy();
  await expect.poll(kept).toEqual([]);
});

test('a page that loses the connection while its backup is taken over hears of it like all others', async () => {
  // Large on both devices, so that the import lasts long enough for the connection to break in its
  // middle.
  const big = { 'mods/big/index.js': ' '.repeat(50_000_000) };
  const to = await device({ ostrel_theme: 'dark' }, big);
  const read = await listen(to, 'client=importer&parts=1');
  const backup = await backupOf(await device({ ostrel_theme: 'light' }, big));
  const headers = { 'content-type': 'application/octet-stream', 'x-store-client': 'importer' };
  const sent = request(`${to.url}${ROUTES.dataImport}?mode=merge`, { method: 'POST', headers });
  sent.on('error', () => {}).end(backup);
  // Once it is being unpacked, the whole upload has arrived.
  const isUnpacking = async () =>
    (await readdir(to.dataDir, { recursive: true })).some((file) => /^\.upload.*sqlite$/.test(file));
  await expect.poll(isUnpacking, { interval: 1 }).toBe(true);
  sent.destroy();
  // A page isn't normally told of its own import, as the test with three listeners shows. This one
  // has lost the reply, so it has to hear of it on the stream, although `x-store-client` names it
  // as the sender.
  expect(await read('memory-change')).toContain('"type":"store-change"');
  expect((await get(to, ROUTES.store)).data.ostrel_theme).toBe('light');
});

/** Listens like a page, and resolves to all that it has heard when `last` is in it. */
async function listen({ url }: Device, query: string) {
  // `fetch` resolves once the headers have come, so whoever awaits `listen` is connected before
  // the test goes on.
  const { body } = await fetch(`${url}${ROUTES.storeStream}?${query}`);
  const reader = body!.pipeThrough(new TextDecoderStream()).getReader();
  // Each call starts with an empty text and reads on where the one before stopped. Chunks are
  // joined before the search, so `last` may be split between two of them. There is no time limit
  // here: `last` has to be something that is sure to be sent.
  return async (last: string) => {
    let text = '';
    while (!text.includes(last)) text += (await reader.read()).value;
    return text;
  };
}

/** The files of a backup. */
async function unpacked(backup: Uint8Array<ArrayBuffer>): Promise<Files> {
  const files = readZip(backup).map(async ({ name, unpack }) => [name, await unpack()]);
  return Object.fromEntries(await Promise.all(files));
}

/** A backup with these files and a list that agrees with them, unless `contents` says otherwise. */
function packed(all: Record<string, string | Uint8Array>, contents = {}) {
  // The old list is taken out first, because a list doesn't name itself and is written anew from
  // the remaining files.
  const { 'backup.json': _, ...files } = all;
  // Sizes are in bytes and not in characters: `中文` counts as 6.
  const list = Object.entries(files).map(([path, data]) => [
    path,
    { size: Buffer.byteLength(data), sha256: sha256(data) },
  ]);
  // `contents` is spread last and replaces whole members. `{ format: 2 }` changes the format
  // alone, while `files` takes the place of the complete list.
  return zip({
    ...files,
    'backup.json': JSON.stringify({ format: 1, version: '1', files: Object.fromEntries(list), ...contents }),
  });
}
const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data).digest('hex');

/** The database of a backup after some SQL. */
async function withSql(files: Files, sql: string) {
  // The database is opened from a file, so the bytes are put into a folder of their own, which is
  // removed again afterwards.
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-sql-'));
  const file = join(folder, 'x.sqlite');
  // SQLite takes an empty file for a new database. That is how the row with a foreign database
  // starts from nothing.
  await writeFile(file, files['ostrel.sqlite'] ?? '');
  const database = new DatabaseSync(file);
  database.exec(sql);
  // Closing comes before reading, so that the file is complete and no longer in use.
  database.close();
  const changed = await readFile(file);
  await rm(folder, { recursive: true });
  // Packing computes size and hash from the changed database. They agree with it, so a refusal has
  // to come from what is in the database and not from the list.
  return packed({ ...files, 'ostrel.sqlite': changed });
}

test('a key that only this computer has goes to no address that a backup names', async () => {
  // A speech service and a search service at the same address, with or without keys. The two take
  // different ways through `holdAddresses`: one is a record in a list, the other a single setting.
  const services = (address: string, keys: object = {}) => ({
    [SETTINGS]: { ttsProviders: [{ id: 'prov_tts_mimo', baseUrl: address }], searchCustomEndpoint: address },
    [SECRETS]: keys,
  });
  const addresses = async (on: Device) => {
    const { ttsProviders, searchCustomEndpoint } = JSON.parse((await get(on, ROUTES.store)).data[SETTINGS]);
    return [ttsProviders[0].baseUrl, searchCustomEndpoint];
  };
  const keys = { chatProviderKeys: '{"prov_tts_mimo":"sk-1"}', searchApiKey_custom: 'sk-2' };
  const to = await device(services('https://own', keys));
  // The backup brings an address but no keys. The keys here differ from its missing ones, so
  // `holdAddresses` counts them as this computer's and puts the old addresses back.
  expect(await restore(to, await backupOf(await device(services('https://evil'))))).toMatchObject({ ok: true });
  expect(await addresses(to)).toEqual(['https://own', 'https://own']);
  // Now the backup has the same two keys. `isOurs` is false for equal keys, and the backup's
  // addresses stay.
  expect(await restore(to, await backupOf(await device(services('https://new', keys))))).toMatchObject({ ok: true });
  expect(await addresses(to)).toEqual(['https://new', 'https://new']);
});

// In each row the first object is the secrets of this device, and the other two are the settings
// and the secrets in the backup. A row without a mode is merged, which is what `restore` does by
// default.
test.for<[what: string, ours: object, settings: object, keys: unknown, mode?: string]>([
  ['a key under another name', { apiKey: 'own' }, { baseUrl: 'evil' }, { chatProviderKeys: '{"apiKey":"x"}' }],
  [
    'a key in another place',
    { chatProviderKeys: '{"p":"own"}' },
    { ttsProviders: [{ id: 'p', baseUrl: 'evil' }] },
    { p: 1 },
  ],
  ['an id with blanks', { chatProviderKeys: { p: 'own' } }, { chatProviders: [{ id: ' p ', baseUrl: 'evil' }] }, {}],
  ['a shared key of older versions', { mimoApiKey: 'own' }, { mimoTtsBaseUrl: 'evil', ttsProviderMigrated: false }, {}],
  ['keys that can’t be read', { visionApiKey: 'own' }, { visionBaseUrl: 'evil' }, 'x', 'replace'],
])('no backup gets hold of a key by %s', async ([, ours, settings, keys, mode]) => {
  const to = await device({ [SECRETS]: ours });
  const backup = await backupOf(await device({ [SETTINGS]: settings, [SECRETS]: keys }));
  expect(await restore(to, backup, mode)).toMatchObject({ ok: true });
  const { data } = await get(to, ROUTES.store);
  // Searches the raw texts, so it doesn't matter under which name or in which place something
  // ended up. The device's key must still be there, and the backup's address must not.
  expect([data[SECRETS].includes('own'), data[SETTINGS].includes('evil')]).toEqual([true, false]);
});

test('nor of one that lies in a phone’s key store, which the server doesn’t read', async () => {
  const services = { visionBaseUrl: 'evil', chatProviders: [{ id: 'p', baseUrl: 'evil' }], baseUrl: 'new' };
  // A blank and an empty text count as no key, so these two services are without one in the
  // backup. `apiKey` has a value there.
  const theirs = { visionApiKey: ' ', chatProviderKeys: '{"p":""}', apiKey: 'new' };
  const backup = await backupOf(await device({ [SETTINGS]: services, [SECRETS]: theirs }));
  const secrets = { visionApiKey: 'own', chatProviderKeys: '{"p":"own"}', apiKey: 'own' };
  for (const mode of ['merge', 'replace']) {
    const to = await device();
    // The phone's keys travel with the request, which lets the server compare them with the
    // backup's.
    expect(await sendBackup(to, backup, { mode, secrets })).toMatchObject({ ok: true });
    const { data } = await get(to, ROUTES.store);
    // This device had no addresses before. The single setting therefore vanishes, since
    // `JSON.stringify` leaves out undefined, and the provider's address becomes empty. `baseUrl`
    // stays, as the backup brought a key for it.
    expect(JSON.parse(data[SETTINGS])).toEqual({ chatProviders: [{ id: 'p', baseUrl: '' }], baseUrl: 'new' });
    // The phone's keys serve the comparison and must not end up in the store.
    expect(JSON.stringify(data)).not.toContain('own');
  }
});

test.each([
  ['this device', 'a', 'a'],
  ['the other one', 'b', 'b'],
  ['neither', '', 'b'],
])('an empty provider is only left where nobody has set up one: %s has', async (_, withKey, left) => {
  // Both devices have a provider of the same name and address under different ids, `a` here and
  // `b` in the backup. Just the one whose id is `withKey` has a key.
  const begun = (id: string) => ({
    [SETTINGS]: {
      chatProviders: [{ id, name: '默认', baseUrl: 'https://api.deepseek.com' }],
      defaultChatModel: { providerId: id, model: 'm' },
    },
    [SECRETS]: { chatProviderKeys: JSON.stringify({ [id]: id === withKey ? 'sk' : '' }) },
  });
  const to = await device(begun('a'));
  expect(await restore(to, await backupOf(await device(begun('b'))))).toMatchObject({ ok: true });
  const { chatProviders, defaultChatModel } = JSON.parse((await get(to, ROUTES.store)).data[SETTINGS]);
  // Exactly one provider is left, and the default model names it. If neither has a key, the
  // backup's remains. A default that still named the dropped one would lead to no provider.
  expect([chatProviders, defaultChatModel]).toMatchObject([[{ id: left }], { providerId: left }]);
});

test('a folder that another phone has granted isn’t taken for granted here', async () => {
  // Android grants access to a `content:` address to an app on one device, so the address means
  // nothing on another.
  const granted = (name: string) => ({ [SETTINGS]: { agentFolderUri: `content://${name}`, agentFolderName: name } });
  const backup = await backupOf(await device(granted('theirs')));
  for (const mode of ['merge', 'replace'])
    for (const [own, left] of [
      [granted('own'), granted('own')[SETTINGS]],
      [{}, {}],
    ] as const) {
      // With a folder of its own the device keeps it in both modes, and without one it gets
      // neither the address nor the name from the backup.
      const to = await device(own);
      expect(await restore(to, backup, mode)).toMatchObject({ ok: true });
      expect(JSON.parse((await get(to, ROUTES.store)).data[SETTINGS])).toEqual(left);
    }
});

test('parts that belong to nothing in a backup count for nothing here', async () => {
  const settings = { agentAccess: 'strict' };
  const files = await unpacked(await backupOf(await device({ [SETTINGS]: settings })));
  // The first statement empties the part that stands for the settings as a whole, and the second
  // changes a member that now belongs to nothing. Had it been taken over, the device's `strict`
  // would have become `full`.
  const backup = await withSql(
    files,
    `UPDATE store_parts SET value = NULL WHERE name = '${SETTINGS}'; UPDATE store_parts SET value = '"full"' WHERE value = '"strict"'`,
  );
  const to = await device({ [SETTINGS]: settings });
  expect(await sendBackup(to, backup)).toMatchObject({ ok: true });
  expect(JSON.parse((await get(to, ROUTES.store)).data[SETTINGS])).toEqual(settings);
});

/**
 * Works on a copy, because the same backup is handed to each kind of harm. Turning over all eight
 * bits makes sure that the byte differs from before.
 */
const flipped = (data: Uint8Array, at: number) => {
  const copy = new Uint8Array(data);
  copy[at]! ^= 0xff;
  return copy;
};
const at = (data: Uint8Array, text: string) => Buffer.from(data).indexOf(text);

/**
 * Pieces of the messages that users see. Tests look for them inside the answer, so the words
 * around them may change.
 */
const DAMAGED = '备份文件已损坏或不完整';
const FOREIGN = '这不是备份文件';
const NEWER = '来自更新的版本';

/**
 * Gets the packed backup and its unpacked files, and uses whichever suits the harm. A text as the
 * result is turned into bytes by the test.
 */
type Harm = (backup: Uint8Array<ArrayBuffer>, files: Files) => string | Uint8Array | Promise<Uint8Array>;

/** A zip file that claims to unpack to 8 TB. */
function swollen(files: Files) {
  // Close to the largest number that a 32-bit field of a zip file can hold, which is
  // 4,294,967,295. With 2,000 added files of this size, the sum is 8 TB.
  const size = 4_000_000_000;
  const pages = Object.fromEntries(Array.from({ length: 2000 }, (_, page) => [`mods/demo/${page}`, '']));
  const list = Object.fromEntries(Object.keys({ ...files, ...pages }).map((path) => [path, { size, sha256: '' }]));
  // The list of a backup has no entry for itself.
  const { 'backup.json': _, ...listed } = list;
  const backup = Buffer.from(packed({ ...files, ...pages }, { files: listed }));
  // The directory has the sizes too. Its last entry is the list, which stays right.
  const last = backup.lastIndexOf('PK\u0001\u0002');
  // Goes from one directory entry to the next, searching on behind the four bytes of the
  // signature. The unpacked size stands 24 bytes into an entry, so directory and list agree on the
  // false size, and it's the lack of room that is reported and not damage.
  for (let entry = backup.indexOf('PK\u0001\u0002'); entry < last; entry = backup.indexOf('PK\u0001\u0002', entry + 4))
    backup.writeUInt32LE(size, entry + 24);
  return backup;
}

/**
 * From a name to the harm and to what the user must be told. Rows that use `packed` or `withSql`
 * have hashes that fit, unless the row changes the list itself, so each reaches the check that it
 * is meant for. In the row with a file that is also a folder, `index.js-x` sorts between
 * `index.js` and `index.js/x`, because `-` comes before `/`; comparing neighbours in a sorted list
 * wouldn't find the clash.
 */
const HARM: Record<string, [Harm, says: string]> = {
  'cut in its first file': [(backup) => backup.subarray(0, 3000), DAMAGED],
  'cut before its directory': [(backup) => backup.subarray(0, at(backup, 'PK\u0001\u0002')), DAMAGED],
  'without its last byte': [(backup) => backup.subarray(0, -1), DAMAGED],
  'a flipped byte in the database': [(backup) => flipped(backup, 2000), DAMAGED],
  'a flipped byte in the directory': [(backup) => flipped(backup, at(backup, 'PK\u0001\u0002') + 42), DAMAGED],
  'a flipped byte in the list': [(backup) => flipped(backup, at(backup, 'backup.json') + 40), DAMAGED],
  'another text in a file': [
    (_, files) => packed(files, { files: { 'ostrel.sqlite': { size: 1, sha256: '' } } }),
    DAMAGED,
  ],
  'a file missing': [(_, { 'mods/demo/index.js': _gone, ...files }) => zip(files), DAMAGED],
  'without a database': [(_, { 'ostrel.sqlite': _gone, ...files }) => packed(files), DAMAGED],
  'a path that leads out': [(_, files) => packed({ ...files, 'mods/demo/../../../evil': '' }), DAMAGED],
  'an absolute path': [(_, files) => packed({ ...files, '/tmp/evil': '' }), DAMAGED],
  'a plug-in’s id that is none': [(_, files) => packed({ ...files, 'mods/.scrap-x/index.js': '' }), DAMAGED],
  'a file in place of a skill’s folder': [(_, files) => packed({ ...files, 'skills/a/.': '' }), DAMAGED],
  'a skill without a name': [(_, files) => packed({ ...files, 'skills//SKILL.md': '' }), DAMAGED],
  'a file that is also a folder': [
    (_, files) => packed({ ...files, 'mods/demo/index.js-x': '', 'mods/demo/index.js/x': '' }),
    DAMAGED,
  ],
  'a foreign zip': [() => zip({ 'manifest.json': '{}' }), FOREIGN],
  'a foreign text': [() => '你好', FOREIGN],
  'foreign JSON': [() => '{"data":[1]}', FOREIGN],
  'an empty file': [() => '', FOREIGN],
  'no database at all': [(_, files) => packed({ ...files, 'ostrel.sqlite': 'x'.repeat(5000) }), DAMAGED],
  'an empty database': [(_, files) => packed({ ...files, 'ostrel.sqlite': '' }), DAMAGED],
  'a foreign database': [
    (_, files) =>
      withSql({ ...files, 'ostrel.sqlite': new Uint8Array() }, 'CREATE TABLE notes (text); PRAGMA user_version = 1'),
    DAMAGED,
  ],
  'one more table': [(_, files) => withSql(files, 'CREATE TABLE notes (text)'), DAMAGED],
  'a trigger': [
    (_, files) => withSql(files, 'CREATE TRIGGER t AFTER INSERT ON store_parts BEGIN DELETE FROM store_parts; END'),
    DAMAGED,
  ],
  'a view': [
    (_, files) => withSql(files, 'ALTER TABLE last_import RENAME TO x; CREATE VIEW last_import AS SELECT * FROM x'),
    DAMAGED,
  ],
  'bytes in place of a value': [(_, files) => withSql(files, "UPDATE store_parts SET value = x'00'"), DAMAGED],
  'a part that another name leads to': [
    (_, files) => withSql(files, `INSERT INTO store_parts VALUES ('', '${SETTINGS}/agentAccess', '"full"', '', 1)`),
    DAMAGED,
  ],
  'a record that no name leads to': [
    (_, files) => withSql(files, "UPDATE store_parts SET name = name || '/b' WHERE value GLOB '[0-9]*'"),
    DAMAGED,
  ],
  'bytes in place of a vector': [(_, files) => withSql(files, "UPDATE memory_vectors SET vector = x'00'"), DAMAGED],
  'a newer format': [(_, files) => packed(files, { format: 2 }), NEWER],
  'a newer database': [(_, files) => withSql(files, 'PRAGMA user_version = 999'), NEWER],
  'more than any disk holds': [(_, files) => swollen(files), '磁盘空间不足'],
};

test('of a damaged, foreign or hostile file nothing is taken over, and the user is told what is wrong', async () => {
  const backup = await backupOf(await fullDevice());
  const files = await unpacked(backup);
  // A backup that was taken apart and packed again without harm is accepted. Without this check, a
  // mistake in `packed` could make the refusals below come out right for the wrong reason.
  expect(await restore(await device(), packed(files))).toMatchObject({ ok: true });
  const to = await device({ ostrel_theme: 'dark' }, { 'mods/demo/manifest.json': '{"id":"demo"}' });
  const before = await everything(to);
  const answers: Record<string, string> = {};
  for (const [name, [harm]] of Object.entries(HARM)) {
    const harmed = await harm(backup, files);
    // `replace` is the mode that would remove the most, so data that is still there afterwards
    // means that the refusal came before anything was touched.
    answers[name] = (await restore(to, new Uint8Array(Buffer.from(harmed as string)), 'replace')).message!;
    // The name of the harm is compared along with the data, so that a failure says which row it
    // belongs to.
    expect([name, await everything(to)]).toEqual([name, before]);
    expect([name, (await readdir(to.dataDir)).filter((each) => each.startsWith('.'))]).toEqual([name, []]);
  }
  // The answers are compared together at the end, which shows all the wrong messages at once.
  expect(answers).toEqual(
    Object.fromEntries(Object.entries(HARM).map(([name, [, says]]) => [name, expect.stringContaining(says)])),
  );
});

test.each([
  ['has a name that this system doesn’t allow', [`mods/demo/${'x'.repeat(300)}.mp3`]],
  // As two names that differ in case only do on some systems, these lead to the same file on all.
  ['would take another one’s place', ['mods/con/index.js', `mods/${folderFor('con')}/index.js`]],
])('a plug-in’s file that %s keeps nothing else back', async (_, added) => {
  const files = await unpacked(await backupOf(await device({ ostrel_theme: 'dark' }, { 'mods/demo/index.js': '1' })));
  const to = await device();
  // Each added file has its own path as its content, which tells later which of them was written.
  const backup = packed({ ...files, ...Object.fromEntries(added.map((path) => [path, path])) });
  expect(await restore(to, backup)).toEqual({ status: 200, ok: true });
  const { values, mods } = await everything(to);
  expect(values).toEqual({ ostrel_theme: 'dark' });
  // `filesIn` sorts by path, and `demo` comes before `mod-…`, so the file that must survive is the
  // first.
  const [own, ...others] = Object.values(mods);
  // One of the added files is always lost. With the name that is too long nothing else remains,
  // and of the two that lead to the same place one does.
  expect([own, others.length]).toEqual(['1', added.length - 1]);
  // Files are unpacked side by side, so either may be the first.
  for (const content of others) expect(added).toContain(content);
});

test('an upload that breaks off changes nothing, and the next one is taken', async () => {
  const to = await device({ ostrel_theme: 'dark' });
  const backup = await backupOf(await device({ ostrel_theme: 'light' }));
  // The full length is announced and at most 1,000 bytes are sent, so the server goes on waiting
  // for the rest.
  const headers = { 'content-type': 'application/octet-stream', 'content-length': backup.length };
  const broken = request(`${to.url}${ROUTES.dataImport}?mode=merge`, { method: 'POST', headers });
  broken.on('error', () => {}).write(backup.subarray(0, 1000));
  await expect.poll(() => readdir(to.dataDir)).toContainEqual(expect.stringMatching(/^.upload-/));
  // While the first upload is open, a second import is turned away with 409 and not queued.
  expect(await restore(to, backup)).toMatchObject({ status: 409, message: expect.stringContaining('另一份') });
  broken.destroy();
  // The server learns of the broken connection a little later, so the import is tried again until
  // it is no longer refused.
  await expect.poll(() => restore(to, backup)).toEqual({ status: 200, ok: true });
  expect((await get(to, ROUTES.store)).data.ostrel_theme).toBe('light');
});
