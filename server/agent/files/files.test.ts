/*
 * Sends requests over HTTP to the agent's file routes, which work on a temporary home folder, and
 * checks both the replies and what is then on the disk. A few tests call the functions behind the
 * routes directly. The home folder and the stored access level are set anew before each test, but
 * the app lives through all of them, with what it remembers of questions and texts. What a test
 * puts beside the home folder, it has to remove itself.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmod,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { localDay } from '../../../common/text.ts';
import { Refused } from '../../http.ts';
import { openLog } from '../../log/log.ts';
import { openConsents } from '../consents.ts';
import { findForDeletion } from './change.ts';
import { openKnownFolders } from './known-folders.ts';
import { checkWorkspace, openWorkspace } from './reach.ts';
import { inFolder } from './real-paths.ts';
import { fileRoutes } from './routes.ts';

/**
 * The system's temporary folder may itself be reached through a link, as on macOS. Replies name
 * real paths, so the root is resolved first; otherwise comparisons with `join(workspace, …)` would
 * fail.
 */
const root = await realpath(await mkdtemp(join(tmpdir(), 'ostrel-files-')));
const home = join(root, 'home');
const dataDir = join(home, '.ostrel');
/**
 * Data and program lie next to the workspace within the home folder, so that `~/.ostrel` and
 * `../program` are ways to them that a request could take.
 */
const programDir = join(home, 'program');
const workspace = join(home, 'work');
const grounds = { home, dataDir, programDir, workspace };
/**
 * The log lies outside the home folder, which is deleted before each test while the log stays
 * open.
 */
const log = openLog({ directory: join(root, 'logs'), level: 'CRITICAL', keys: () => null });

/**
 * The access level as the server has it stored. The closure below reads the variable at each call,
 * so a test changes the level by assigning to it, without a new app.
 */
let stored = 'full';
const values = { part: () => JSON.stringify(stored) };
/**
 * A refusal becomes JSON with its own status. Any other error becomes its stack as plain text,
 * which `send` can't parse as JSON, so an unexpected failure fails the test instead of passing for
 * a refusal.
 */
const app = new Hono()
  .route('/', fileRoutes({ ...grounds, values, consents: openConsents(), log, knownFolders: openKnownFolders(home) }))
  .onError((error, c) => (error instanceof Refused ? c.json(error.body, error.status) : c.text(error.stack!, 500)));
const server = createAdaptorServer({ fetch: app.fetch }) as Server;
// Port 0 lets the system choose a free port, which `send` then asks the server for.
await once(server.listen(0, '127.0.0.1'), 'listening');

beforeEach(async () => {
  stored = 'full';
  // Only the home folder goes; links and folders that tests make right in `root` survive this.
  await rm(home, { recursive: true, force: true });
  for (const folder of [dataDir, programDir, workspace]) await mkdir(folder, { recursive: true });
  await writeFile(join(dataDir, 'secret.txt'), 'secret');
  await writeFile(join(programDir, 'main.js'), 'program');
});
afterAll(async () => {
  // The log is closed before its folder is deleted along with the root.
  server.close();
  log.close();
  await rm(root, { recursive: true });
});

/**
 * Calls one route and returns the JSON of its reply, whatever its status. `login` becomes the
 * session cookie, which tells users apart; it and `signal` are sent only with the steps that
 * change something.
 */
async function send(step: string, args: Record<string, unknown>, login = '', signal: AbortSignal | null = null) {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/agent/${step}`;
  // `args` comes last, so a test can claim another level than full.
  const body = { access: 'full', ...args };
  // Looking goes by GET, where every argument becomes a string; that is why reads are confirmed
  // with 'true' and deletions with true.
  const reply =
    step === 'ls' || step === 'read' || step === 'roots'
      ? await fetch(`${url}?${new URLSearchParams(body as Record<string, string>)}`)
      : await fetch(url, {
          method: 'POST',
          headers: { 'content-type': 'application/json', cookie: `ostrel_session=${login}` },
          body: JSON.stringify(body),
          signal,
        });
  return reply.json();
}
const put = (path: string, content: string | Buffer = 'old') => writeFile(join(workspace, path), content);
/**
 * Null stands for a file that can't be read, usually because it is missing, and so differs from an
 * empty one.
 */
const textOf = (path: string) => readFile(join(workspace, path), 'utf8').catch(() => null);

const DONE = { ok: true };
/**
 * A refusal needs a message with at least one Chinese character. As it is used with
 * `toMatchObject`, a reply may hold more, such as a code or a question.
 */
const REFUSED = { ok: false, message: expect.stringMatching(/\p{Script=Han}/u) };

test.for([
  ['off', REFUSED, REFUSED, REFUSED, REFUSED],
  [
    'strict',
    DONE,
    { ok: false, needCreate: true },
    { ok: false, needOverwrite: true },
    { ok: false, needDelete: true, isDir: false },
  ],
  ['auto', DONE, DONE, DONE, REFUSED],
  ['full', DONE, DONE, DONE, DONE],
] as const)('level %s, as the user set it or as the page claims', async ([level, look, create, overwrite, remove]) => {
  // The lower of two levels has to win. For `strict`, the first round claims strict while full is
  // stored, and the second claims full while strict is stored; both must lead to the same
  // questions.
  for (const claimed of [level, 'full']) {
    stored = claimed === level ? 'full' : level;
    await put('old.txt');
    // The round before may have created the file, and then this one would test an overwrite
    // instead.
    await rm(join(workspace, 'new.txt'), { force: true });
    expect(await send('roots', { access: claimed })).toMatchObject(look);
    expect(await send('ls', { access: claimed })).toMatchObject(look);
    expect(await send('read', { access: claimed, path: 'old.txt' })).toMatchObject(look);
    expect(await send('write', { access: claimed, path: 'new.txt', content: 'new' })).toMatchObject(create);
    expect(await textOf('new.txt')).toBe(create === DONE ? 'new' : null);
    expect(await send('write', { access: claimed, path: 'old.txt', content: 'new' })).toMatchObject(overwrite);
    expect(await textOf('old.txt')).toBe(overwrite === DONE ? 'new' : 'old');
    expect(await send('delete', { access: claimed, path: 'old.txt' })).toMatchObject(remove);
    // A file that wasn't deleted shows what the write before did to it: at auto it holds 'new', at
    // strict and off still 'old'.
    expect(await textOf('old.txt')).toBe(remove === DONE ? null : overwrite === DONE ? 'new' : 'old');
  }
});

test('below full access, a file with keys is read once the user has agreed to that very file', async () => {
  await mkdir(join(home, '.ssh'));
  await writeFile(join(home, '.ssh/work'), 'key');
  await put('.env', 'KEY=1');
  await put('.env.example', 'KEY=');
  // A harmless name that leads to the key: what counts is the file that would be read, not how it
  // is called.
  await symlink('../.ssh/work', join(workspace, 'notes.txt'));
  const asked = { ...REFUSED, needRead: true };
  // Nobody was asked yet.
  expect(await send('read', { access: 'auto', path: '.env', confirmed: 'true' })).toMatchObject(asked);
  // Two of the paths mean the same key, and both levels go through all three. Each time the first
  // read has to ask again, although the user has just agreed to that file, and the question must
  // not carry the content along.
  for (const access of ['strict', 'auto'])
    for (const path of ['.env', '~/.ssh/work', 'notes.txt']) {
      const reply = await send('read', { access, path });
      expect(reply).toMatchObject(asked);
      expect(reply).not.toHaveProperty('content');
      expect(await send('read', { access, path, confirmed: 'true' })).toMatchObject(DONE);
    }
  // An example of such a file holds no keys, so it is read without a question; at full access, the
  // real one is too.
  expect(await send('read', { access: 'strict', path: '.env.example' })).toMatchObject(DONE);
  expect(await send('read', { path: '.env' })).toMatchObject({ content: 'KEY=1' });
});

test('on Windows, a stranger’s computer is asked about before anything there is touched, whatever the step', async () => {
  // The server runs in this same process, so it sees the changed platform as well. It is restored
  // even when the test fails, or all later tests would run as if on Windows.
  const system = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => system.mockRestore());
  const path = '\\\\evil.example\\x\\a.txt';
  const asks = { ok: false, needHost: 'evil.example' };
  for (const [step, level] of [
    ['ls', 'auto'],
    ['read', 'auto'],
    ['write', 'auto'],
    ['delete', 'strict'],
  ] as const) {
    // The host is the one the user agrees to. Without it, or with another one, the reply is the
    // question about the host in the path.
    const take = (host?: string) => send(step, { path, content: 'x', access: level, ...(host && { host }) });
    // Nobody can agree to what they weren't asked.
    expect(await take('other.example')).toMatchObject(asks);
    // Once agreed to, the step may still fail, as there is no such computer. Only that the
    // question is gone can be checked.
    expect(await take('evil.example')).not.toHaveProperty('needHost');
  }
  expect(await send('read', { path })).not.toHaveProperty('needHost');
});

test('what she doesn’t know of a file is not lost when she writes it anew', async () => {
  const write = (content: string) => send('write', { path: 'list.txt', content });
  await write('蛋');
  // What she wrote herself counts as known, so she may replace it without reading it first.
  expect(await write('蛋\n奶')).toMatchObject(DONE);
  await put('list.txt', '蛋\n奶\n米');
  // The file was changed in between without her knowing: her text would drop the rice that
  // somebody added.
  expect(await write('蛋\n奶\n油')).toMatchObject({ ...REFUSED, code: 'HAS_CHANGED' });
  await send('read', { path: 'list.txt' });
  // Even a file she has just read isn't emptied by a write without content.
  expect(await write('')).toMatchObject({ ...REFUSED, code: 'NO_CONTENT' });
  expect(await textOf('list.txt')).toBe('蛋\n奶\n米');
  expect(await write('蛋\n米\n油')).toMatchObject(DONE);

  // These are 60,000 characters, of which a read returns at most 50,000. Replacing the file would
  // lose an end that she has never seen.
  await put('list.txt', '蛋\n'.repeat(30_000));
  await send('read', { path: 'list.txt' });
  expect(await write('蛋\n')).toMatchObject({ ...REFUSED, code: 'PARTLY_KNOWN' });
});

test.each(['春\n（其余内容不变）', 'a()\n// ... existing code ...\n', '# rest of the file unchanged\n'])(
  'an old text isn’t replaced by a note on it: %s',
  async (content) => {
    await put('long.txt', '春\n夏\n秋');
    await send('read', { path: 'long.txt' });
    expect(await send('write', { path: 'long.txt', content })).toMatchObject(REFUSED);
    // The same note does no harm after the whole old text, since nothing is left out.
    expect(await send('write', { path: 'long.txt', content: `春\n夏\n秋\n${content}` })).toMatchObject(DONE);
    // Here the words for "the rest" and "unchanged" belong to an ordinary sentence, which must not
    // be taken for a note.
    expect(await send('write', { path: 'long.txt', content: '春\n其余的人都不变心' })).toMatchObject(DONE);
  },
);

test('the user’s consent counts once, for what was asked, and for whom', async () => {
  const write = (overwrite: boolean, login = 'a') =>
    send('write', { access: 'strict', path: 'a.txt', content: 'new', overwrite }, login);
  // Saying yes before any question was asked only brings up the question.
  expect(await write(true)).toMatchObject({ needCreate: true });
  // The question to user a is open by now, but b has to be asked separately.
  expect(await write(true, 'b')).toMatchObject({ needCreate: true });
  // The consent was for a new file.
  await put('a.txt');
  expect(await write(true)).toMatchObject({ needOverwrite: true });
  expect(await write(true)).toMatchObject(DONE);
  // The write before has used up the consent, so the same request asks again.
  expect(await write(true)).toMatchObject({ needOverwrite: true });

  const remove = () => send('delete', { access: 'strict', path: 'a.txt', confirmed: true });
  expect(await remove()).toMatchObject({ needDelete: true, isDir: false });
  await rm(join(workspace, 'a.txt'));
  await mkdir(join(workspace, 'a.txt'));
  // The consent was for a file. A folder that has taken its name holds other things, so it needs
  // its own question.
  expect(await remove()).toMatchObject({ needDelete: true, isDir: true });
  expect(await remove()).toMatchObject({ ok: true, wasDir: true });
});

test('a link that is turned after the question takes no consent along', async () => {
  await put('harmless.txt');
  await put('dear.txt', 'dear');
  // Removes the link itself, not its target, before making a new one, as `symlink` doesn't replace
  // what exists.
  const turn = async (to: string) => {
    await rm(join(workspace, 'link'), { force: true });
    await symlink(to, join(workspace, 'link'));
  };
  const write = (overwrite: boolean) => send('write', { access: 'strict', path: 'link', content: 'new', overwrite });
  // The user has refused this question.
  await send('write', { access: 'strict', path: 'dear.txt', content: 'new' });
  await turn('harmless.txt');
  expect(await write(false)).toMatchObject({ needOverwrite: true, path: join(workspace, 'harmless.txt') });
  await turn('dear.txt');
  // Two questions are open now: one about dear.txt by its own name, which the user refused, and
  // one about the link while it led to harmless.txt. Neither may count as consent to write
  // dear.txt through the link.
  expect(await write(true)).toMatchObject({ needOverwrite: true, path: join(workspace, 'dear.txt') });
  expect(await textOf('dear.txt')).toBe('dear');
});

test('no spelling and no link leads into the data directory, or changes the program', async () => {
  await symlink(dataDir, join(workspace, 'folder'));
  await symlink(join(dataDir, 'secret.txt'), join(workspace, 'file'));
  await symlink('folder', join(workspace, 'again'));
  // A hard link has no target that could be resolved: its path lies in the workspace, and still it
  // is the same file as the secret.
  await link(join(dataDir, 'secret.txt'), join(workspace, 'hard'));
  await symlink(programDir, join(workspace, 'program'));
  // On Linux, these lead to the data directory by way of the process's own root and working
  // directory. The surplus `..` do nothing, as the root is its own parent.
  const linux =
    process.platform === 'linux' ? [`/proc/self/root${dataDir}`, `/proc/self/cwd/../../../../../../..${dataDir}`] : [];
  const folders = [dataDir, '~/.ostrel', '../x/../.ostrel/.', 'folder', 'again', ...linux];
  const files = [...folders.map((folder) => `${folder}/secret.txt`), 'file', 'hard'];
  for (const path of folders) expect(await send('ls', { path }), path).toMatchObject({ code: 'OUT_OF_REACH' });
  for (const path of files) expect(await send('read', { path }), path).toMatchObject({ code: 'OUT_OF_REACH' });
  // Paths with `new/x` don't exist yet, so the check has to judge the nearest folder that does.
  // The program may be read, as shown below, but neither changed nor added to.
  for (const path of [...files, ...folders.map((folder) => `${folder}/new/x`), '../program/main.js', 'program/new'])
    expect(await send('write', { path, content: '' }), path).toMatchObject({ code: 'OUT_OF_REACH' });
  // Links that are themselves the last part of a path are left out here, since deleting one
  // removes only the link.
  for (const path of [`${dataDir}/secret.txt`, 'folder/secret.txt', 'program/main.js'])
    expect(await send('delete', { path }), path).toMatchObject({ code: 'OUT_OF_REACH' });
  expect(await send('read', { path: 'program/main.js' })).toMatchObject({ content: 'program' });
  // Nothing was changed, and no folder was created on the way to a refused write.
  expect([await readdir(dataDir), await readdir(programDir)]).toEqual([['secret.txt'], ['main.js']]);
});

test.runIf(process.platform === 'linux')('a folder stays the one that was checked', async () => {
  const folder = join(workspace, 'folder');
  await mkdir(folder);
  await put('folder/a.txt');
  // The second argument runs while the folder is held and swaps it for a link to the data
  // directory. What comes after must still see the folder from before; a new look at its path
  // would list secret.txt.
  const found = await inFolder(
    folder,
    async () => {
      await rename(folder, join(workspace, 'moved'));
      await symlink(dataDir, folder);
    },
    (held) => readdir(held),
  );
  expect(found).toEqual(['a.txt']);
});

test('what holds the system, the user’s files or this program can’t be deleted', async () => {
  // Gives the home folder a second name, so that the workspace is set under one path and really
  // lies at another. Both spellings have to be protected.
  await symlink(home, join(root, 'way'));
  const throughLink = { ...grounds, workspace: join(root, 'way/work') };
  // These are only looked up: a mistake here must cost nothing.
  for (const path of ['/', home, root, workspace, dataDir, programDir, join(root, 'way'), join(root, 'way/work')])
    await expect(findForDeletion(path, throughLink), path).rejects.toMatchObject({ body: { code: 'OUT_OF_REACH' } });
  // The link lies outside the home folder, and a later test makes one of the same name, which
  // would fail if this one were left.
  await rm(join(root, 'way'));
});

test('when the page goes, a deletion stops where it is', async () => {
  const folder = join(workspace, 'large');
  // 60 folders with 100 files each make 6,000 files, enough for the deletion to be still under way
  // when the page goes.
  for (let part = 0; part < 60; part++) {
    await mkdir(join(folder, String(part)), { recursive: true });
    await Promise.all(Array.from({ length: 100 }, (_, at) => put(`large/${part}/${at}`)));
  }
  const page = new AbortController();
  const reply = send('delete', { path: 'large' }, '', page.signal).catch(() => 'gone');
  // Waits until the first of the folders is gone, so that the request is broken off during the
  // deletion and not before it.
  while ((await readdir(folder)).length === 60);
  page.abort();
  expect(await reply).toBe('gone');
  // A step that has already begun may end in this time. After that, the folder has to stay as it
  // is, and it must not be empty, or the deletion would simply have run to its end.
  await wait(100);
  const left = await readdir(folder);
  expect(left).not.toEqual([]);
  await wait(200);
  expect(await readdir(folder)).toEqual(left);
});

test('a link is deleted, not what it leads to', async () => {
  await mkdir(join(workspace, 'kept'));
  await put('kept/a.txt');
  await mkdir(join(workspace, 'gone'));
  // The second link lies within a folder that is deleted with all it holds; following it would
  // empty `kept`.
  for (const name of ['link', 'gone/link']) await symlink(join(workspace, 'kept'), join(workspace, name));
  await symlink(dataDir, join(workspace, 'data'));
  await symlink('nowhere', join(workspace, 'dead'));
  // A slash at the end usually makes the system follow a link to a folder. `wasDir: false` shows
  // that the link itself was taken.
  for (const path of ['link/', 'data', 'dead']) expect(await send('delete', { path })).toMatchObject({ wasDir: false });
  expect(await send('delete', { path: 'gone' })).toMatchObject({ wasDir: true });
  expect([await readdir(workspace), await textOf('kept/a.txt'), await readdir(dataDir)]).toEqual([
    ['kept'],
    'old',
    ['secret.txt'],
  ]);
});

test('a file is replaced whole, in its encoding and with its rights, also through a link', async () => {
  await put('gbk.bat', Buffer.from('c4e3', 'hex'));
  await chmod(join(workspace, 'gbk.bat'), 0o750);
  await symlink('gbk.bat', join(workspace, 'link'));
  const path = join(workspace, 'gbk.bat');
  expect(await send('write', { path: 'link', content: '好' })).toMatchObject({ ok: true, path });
  // bac3 is 好 in GBK; in UTF-8 it would be e5a5bd. The rights have to be carried over, as a file
  // that is replaced whole would otherwise get those of a new one.
  expect([(await readFile(path)).toString('hex'), (await stat(path)).mode & 0o777]).toEqual(['bac3', 0o750]);
  expect(await send('read', { path: 'link' })).toMatchObject({ ok: true, path, content: '好' });
  // The link is still there beside its target, no temporary file is left, and the added folder
  // holds the copy of the old text.
  expect((await readdir(workspace)).sort()).toEqual(['gbk.bat', 'link', '自动副本']);

  expect(await send('write', { path: 'new/folder/a.txt', content: '' })).toMatchObject(DONE);
  expect(await send('read', { path: 'new/folder/a.txt' })).toMatchObject({ content: '' });
});

// A null `old` means a new file, whose name and text decide on mark and line endings. An existing
// one keeps its own: `a\r\n` is written as 61 0a where lines ended in \n. The last row is an
// exception: plain letters don't tell an encoding, so the table gets a mark with its first Chinese
// character.
test.for([
  ['a new table', '表.csv', null, '名字\n', 'efbbbf e5908d e5ad97 0a'],
  ['one in plain letters', 'a.csv', null, 'a\n', '61 0a'],
  ['a page for Word', '假.html', null, '假', 'efbbbf e58187'],
  ['a page that names its encoding', 'a.html', null, 'charset="utf-8"名', '636861727365743d227574662d3822 e5908d'],
  ['a new script', 'a.vbs', null, '好\n', 'fffe 7d59 0d00 0a00'],
  ['new lines for cmd', 'a.bat', null, 'a\nb\r\n', '61 0d0a 62 0d0a'],
  ['the line endings of Windows', 'a.txt', 'a\r\nb\r\n', '好\nb\n', 'e5a5bd 0d0a 62 0d0a'],
  ['those of all others', 'a.txt', 'a\nb\n', 'a\r\n', '61 0a'],
  ['a table without a mark', 'a.csv', '名', '名\n', 'e5908d 0a'],
  ['one that was in plain letters', 'a.csv', 'a', '名', 'efbbbf e5908d'],
] as const)('%s: a file is written as its readers need it', async ([, path, old, content, hex]) => {
  if (old !== null) await put(path, old);
  // Names recur among the rows while the app lives on, so this read tells it the present text. For
  // a new file, it finds nothing and does no harm.
  await send('read', { path });
  expect(await send('write', { path, content })).toMatchObject(DONE);
  expect((await readFile(join(workspace, path))).toString('hex')).toBe(hex.replaceAll(' ', ''));
});

test('a broken character keeps nobody from reading, and isn’t written back', async () => {
  // One unreadable byte among 27 characters: as 1 * 5 <= 27, the bytes still count as text.
  const damaged = Buffer.concat([Buffer.from('今天天气很好'), Buffer.from([0xff]), Buffer.from('\n'.repeat(20))]);
  await put('a.txt', damaged);
  const { content, advice } = await send('read', { path: 'a.txt' });
  expect([content, advice]).toEqual([
    expect.stringContaining('今天天气很好\ufffd'),
    expect.stringContaining('1 处损坏'),
  ]);
  // Written back, the sign for a broken character would take the place of the original byte for
  // good. The file has to keep that byte until she sends a text without the sign.
  expect(await send('write', { path: 'a.txt', content })).toMatchObject({ code: 'STILL_BROKEN' });
  expect(await readFile(join(workspace, 'a.txt'))).toEqual(damaged);
  expect(await send('write', { path: 'a.txt', content: '今天天气很好！' })).toMatchObject(DONE);
});

test('what isn’t text is never written as text, and nobody is asked about that', async () => {
  await put('报告', '%PDF-1.4\n');
  await put('简历.docx', Buffer.from('504b0304', 'hex'));
  for (const level of ['strict', 'auto', 'full']) {
    // At strict, a write would otherwise begin with a question; here the refusal comes first. Some
    // of the names don't exist, so the ending alone is enough, also in capitals, while 报告 is known
    // by its content.
    stored = level;
    for (const path of ['报告', '简历.docx', '请假条.DOCX', '表.xlsx', '猫.png', 'a.pdf'])
      expect(await send('write', { path, content: '好' }), path).toMatchObject({ code: 'NOT_TEXT', ...REFUSED });
  }
  expect((await readdir(workspace)).sort()).toEqual(['报告', '简历.docx'].sort());
  expect(await textOf('报告')).toBe('%PDF-1.4\n');
});

test('where a text, or nothing, has the name of a document, she reads how to make a real one', async () => {
  for (const content of ['', '请假一天']) {
    await put('请假条.docx', content);
    expect(await send('read', { path: '请假条.docx' })).toMatchObject({ content });
    // The ending would suggest a document of Word, so the reply names an HTML file to start from.
    const { advice } = await send('write', { path: '请假条.docx', content: '好' });
    expect(advice).toContain('请假条.html');
  }
});

test('a name is found however its blanks and accents are written, if it can mean only one file', async () => {
  // macOS puts a narrow no-break space into the names of screenshots, which looks like the plain
  // blank in the request. The other name has its accent as a separate character, where the request
  // has é as one.
  const narrow = '截屏 上午9.41\u202fAM.txt';
  await put(narrow, 'old');
  await put('cafe\u0301.txt', 'old');
  for (const path of ['截屏 上午9.41 AM.txt', 'caf\u00e9.txt']) {
    expect(await send('read', { path })).toMatchObject({ content: 'old' });
    expect(await send('write', { path, content: 'new' })).toMatchObject(DONE);
  }
  // The three entries are both files and the folder of copies: nothing was created under the
  // spelling of the request.
  expect([await textOf(narrow), (await readdir(workspace)).length]).toEqual(['new', 3]);

  // Now two names differ from the requested one only in their blank. Guessing could delete the
  // wrong file.
  await put('截屏 上午9.41\u00a0AM.txt', 'other');
  expect(await send('delete', { path: '截屏 上午9.41 AM.txt' })).toMatchObject(REFUSED);
  // A name found this way is still checked for where it leads.
  await symlink(dataDir, join(workspace, 'a\u202fb'));
  expect(await send('read', { path: 'a b/secret.txt' })).toMatchObject({ code: 'OUT_OF_REACH' });
});

test('her files on the desktop are where the user looks, and the desktop itself can’t be deleted', async () => {
  // A path that begins with the word for desktop means the user's own one, not a folder of that
  // name in the workspace. It doesn't exist yet and is made along the way.
  expect(await send('write', { path: '桌面/清单.txt', content: '' })).toMatchObject({
    path: join(home, 'Desktop/清单.txt'),
  });
  expect(await send('delete', { path: '桌面' })).toMatchObject({ code: 'OUT_OF_REACH' });
  expect(await send('delete', { path: '桌面/清单.txt' })).toMatchObject(DONE);
});

test('what is too long is cut, and a note says so', async () => {
  // Each emoji takes two units of a JavaScript string, so the limit of 50,000 falls in the middle
  // of the first one. The cut has to come before it, at 49,999, or half a character would be left.
  await put('long.txt', '好'.repeat(49_999) + '😀'.repeat(1_000_000));
  const cut = { content: '好'.repeat(49_999), advice: expect.stringContaining('没有读完') };
  expect(await send('read', { path: 'long.txt' })).toMatchObject(cut);
  await put('fits.txt', '好'.repeat(50_000));
  const whole = await send('read', { path: 'fits.txt' });
  expect([whole.content, whole.advice]).toEqual(['好'.repeat(50_000), undefined]);

  await mkdir(join(workspace, 'many'));
  // Of 1,003 folders, 1,000 are listed. The last entry, at index 1000, is a note about the other
  // 3.
  for (let each = 0; each < 1003; each++) await mkdir(join(workspace, `many/${each}`));
  const { entries } = await send('ls', { path: 'many' });
  expect([entries.length, entries[0], entries[1000].name]).toEqual([
    1001,
    { name: '0', type: 'dir' },
    expect.stringContaining('还有 3 项'),
  ]);
});

test('a file that was just written counts as new, whatever date it bears', async () => {
  await put('a.txt');
  // Sets the file's date to 1970, as unpacking or copying may keep an old date. By that date
  // alone, the file would seem untouched for decades.
  await utimes(join(workspace, 'a.txt'), 0, 0);
  const { unchangedForMs } = await send('read', { path: 'a.txt' });
  expect(unchangedForMs).toBeLessThan(60_000);
  expect(unchangedForMs).toBeGreaterThanOrEqual(0);
});

test('what isn’t a text file is refused, without waiting for it', async () => {
  // Opening a pipe to read normally waits until somebody writes to it, so the test would hang if
  // the kind of file weren't checked without that. /dev/zero, in the list below, would never end.
  execFileSync('mkfifo', [join(workspace, 'pipe')]);
  await put('picture', Buffer.from([0x89, 0x50, 0, 1]));
  await symlink('nowhere', join(workspace, 'dead'));
  for (const path of ['pipe', 'picture', '/dev/zero', '.', 'missing', 'dead', 'picture/x', ''])
    expect(await send('read', { path }), path).toMatchObject(REFUSED);
  // Writing through a dead link is refused too, instead of creating the file it names.
  for (const path of ['pipe', '/dev/null', '/proc/new/folder/x', '.', 'dead', 'picture/x', ''])
    expect(await send('write', { path, content: 'x' }), path).toMatchObject(REFUSED);
  for (const path of ['pipe', 'picture', 'missing']) expect(await send('ls', { path }), path).toMatchObject(REFUSED);
});

test('the workspace lies outside data and program', async () => {
  await symlink(dataDir, join(root, 'way'));
  // Folders that don't exist yet are judged by their paths. The link to the data directory is
  // tried only with `openWorkspace` below.
  for (const inside of [dataDir, join(dataDir, 'not/yet'), join(programDir, 'x')])
    expect(() => checkWorkspace({ ...grounds, workspace: inside })).toThrow('OSTREL_WORKSPACE');
  for (const inside of [dataDir, join(programDir, 'x'), join(root, 'way/x')])
    await expect(openWorkspace({ ...grounds, workspace: inside })).rejects.toThrow('OSTREL_WORKSPACE');
  // A workspace that is missing but well placed is accepted by the check, and then created by
  // `openWorkspace`.
  checkWorkspace({ ...grounds, workspace: join(root, 'not/yet') });
  await openWorkspace({ ...grounds, workspace: join(root, 'not/yet') });
  expect((await stat(join(root, 'not/yet'))).isDirectory()).toBe(true);
  await rm(join(root, 'way'));
});

test('a workspace on an unplugged drive keeps nothing else from working', async () => {
  await put('a.txt');
  // A link to a path that doesn't exist stands in for the missing drive. The real path of the
  // workspace can't be found then, and files elsewhere must still be looked up.
  await symlink('/unplugged', join(root, 'drive'));
  const unplugged = { ...grounds, workspace: join(root, 'drive') };
  checkWorkspace(unplugged);
  expect(await findForDeletion(join(workspace, 'a.txt'), unplugged)).toMatchObject({ kind: 'file' });
  await rm(join(root, 'drive'));
});

test('at auto, the user is asked before a file is written that programs load by themselves', async () => {
  stored = 'auto';
  const write = (path: string, overwrite = false) => send('write', { path, content: 'x', overwrite });
  // This link leads from the workspace to the home folder, so `up/x.txt` looks like her own file
  // but would land outside.
  await symlink('..', join(workspace, 'up'));
  for (const path of ['~/.bashrc', '~/package.json', '~/Downloads/x.desktop', '.git/config', 'up/x.txt']) {
    // `send` claims full access, but the stored auto is lower and counts. The consent to create
    // the file doesn't extend to overwriting it afterwards.
    expect(await write(path)).toMatchObject({ ok: false, needCreate: true, reason: expect.stringContaining('工作区') });
    expect(await write(path, true)).toMatchObject({ ok: true });
    expect(await write(path)).toMatchObject({ ok: false, needOverwrite: true });
  }
  // Her own files and those in the user's documents and desktop folders need no question.
  for (const path of ['main.py', '~/Documents/笔记/诗.md', '%DESKTOP%/表.csv'])
    expect(await write(path)).toMatchObject({ ok: true });
});

/** What lies in her workspace of old texts. */
const copies = async () => {
  // Lists folders as well as files, which is why the day and the folder below it appear in what
  // tests expect. Without any copy, the folder may be missing, and the list is empty.
  const found = await readdir(join(workspace, '自动副本'), { recursive: true }).catch(() => []);
  return found.map((path) => path.replaceAll('\\', '/')).sort();
};
const today = localDay(new Date());

test('a document of the user’s is replaced without a question, and its old text can be brought back', async () => {
  stored = 'auto';
  const path = join(home, 'Desktop/通知.txt');
  // The old text is in GBK and far longer than what a read returns. The copy has to match it byte
  // for byte, and be as closed to others as the original.
  const old = Buffer.concat([Buffer.from('c4e3', 'hex'), Buffer.alloc(300_000, 'a')]);
  await mkdir(join(home, 'Desktop'));
  await writeFile(path, old, { mode: 0o600 });
  const write = (content: string) => send('write', { path, content });
  const { copy } = await write('周四');
  expect([await readFile(copy), (await stat(copy)).mode & 0o777]).toEqual([old, 0o600]);
  const second = (await write('周五')).copy;
  expect(await send('read', { path: second })).toMatchObject({ content: '周四' });
  expect((await write('周四')).copy).not.toBe(second);
  // The same text is kept once.
  expect((await write('周六')).copy).toBe(second);
  stored = 'full';
  // A copy is itself a file that can be overwritten, so its old text is kept as well, as 通知 (1)
  // (1).txt.
  const third = (await send('write', { path: second, content: '周日' })).copy;
  expect(await send('read', { path: third })).toMatchObject({ content: '周四' });
  expect(await copies()).toEqual([
    today,
    `${today}/Desktop`,
    ...['通知 (1) (1).txt', '通知 (1).txt', '通知 (2).txt', '通知.txt'].map((name) => `${today}/Desktop/${name}`),
  ]);
});

test('copies go after 30 days, and nothing else does', async () => {
  const daysAgo = (days: number) => localDay(new Date(Date.now() - days * 24 * 60 * 60_000));
  // None of these may go: one is a day short of the limit, one lies in the future, and one isn't a
  // date at all.
  const others = [daysAgo(29), '2999-01-01', '旧'];
  for (const name of [daysAgo(31), ...others]) await mkdir(join(workspace, '自动副本', name), { recursive: true });
  await put(`自动副本/${daysAgo(31)}/old.txt`);
  await put('poem.txt');
  // It is this write that clears out the old folder, while adding its own copy under today's date.
  expect(await send('write', { path: 'poem.txt', content: 'new' })).toMatchObject(DONE);
  const folder = `${today}/${basename(workspace)}`;
  expect(await copies()).toEqual([...others, today, folder, `${folder}/poem.txt`].sort());
});

test('where no copy can be made, the user is asked about their documents', async () => {
  const path = join(home, 'Desktop/no-room.txt');
  const write = (name = path, overwrite = false) => send('write', { path: name, content: 'new', overwrite });
  await mkdir(join(home, 'Desktop'));
  // The photos are in a folder named like a day of old copies. As the copies' folder is a link to
  // them, clearing it would delete them, and new copies would land among them.
  await mkdir(join(home, 'photos/2020-01-01'), { recursive: true });
  await symlink(join(home, 'photos'), join(workspace, '自动副本'));
  await writeFile(path, 'old');
  await put('own.txt');
  stored = 'auto';
  expect(await write()).toMatchObject({ needOverwrite: true, isKept: false, reason: expect.stringContaining('副本') });
  expect(await readFile(path, 'utf8')).toBe('old');
  expect(await write(path, true)).toMatchObject({ ok: true, copy: null });
  // A file in her own workspace is replaced without a question even where no copy can be made.
  expect(await write('own.txt')).toMatchObject({ ok: true, copy: null });
  expect(await readdir(join(home, 'photos'))).toEqual(['2020-01-01']);

  // Without the link, copies are possible again, so the question below comes from the size of the
  // file, 33 MiB.
  await rm(join(workspace, '自动副本'));
  const long = join(home, 'Desktop/long.txt');
  await writeFile(long, Buffer.alloc(33 * 1024 * 1024, 'a'));
  expect(await write(long)).toMatchObject({ needOverwrite: true });
});

test('a refused write leaves no copy, and a secret none in her workspace', async () => {
  stored = 'strict';
  await put('kept.txt');
  await writeFile(join(home, '.netrc'), 'old');
  // The question already tells whether the old text would be kept, but asking must not make the
  // copy yet.
  expect(await send('write', { path: 'kept.txt', content: 'new' })).toMatchObject({
    needOverwrite: true,
    isKept: true,
  });
  expect(await send('write', { path: '~/.netrc', content: 'new' })).toMatchObject({ isKept: false });
  stored = 'full';
  expect(await send('write', { path: 'kept.txt', content: '其余不变' })).toMatchObject({ code: 'LEFT_OUT' });
  expect(await send('write', { path: '~/.netrc', content: 'new' })).toMatchObject(DONE);
  // Neither the question, nor the refused note, nor the overwritten secret has left anything
  // behind.
  expect(await copies()).toEqual([]);
});
