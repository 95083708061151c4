/*
 * Drives a real server process over HTTP and checks both its replies and what lies in its folders
 * for skills and plug-ins. One process serves all tests, so both folders are emptied before each.
 * Packages are built in memory from a map of paths to texts, while folders that a user would make
 * by hand are written straight to disk. The last test kills and restarts the process, so it relies
 * on `server` keeping its data folder.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { SkillListReply } from '../../common/protocol/plugins.ts';
import { zip } from '../../store/zip.ts';
import { type ServerProcess, serverProcess } from '../../test/server-process.ts';

let server: ServerProcess;
let skills: string;
let mods: string;

beforeAll(async () => {
  server = await serverProcess();
  skills = join(server.dataDir, 'skills');
  mods = join(server.dataDir, 'mods');
});
beforeEach(async () => {
  for (const folder of [skills, mods]) {
    for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true });
  }
});
afterAll(() => server.end());

async function call(method: string, path: string, body?: Uint8Array<ArrayBuffer>) {
  const headers: Record<string, string> = body ? { 'content-type': 'application/zip' } : {};
  const reply = await fetch(server.url + path, { method, headers, body: body ?? null });
  // The HTTP status lies next to the reply's own fields, so one `toMatchObject` can check both.
  return { status: reply.status, ...(await reply.json()) };
}
const install = (fileName: string, files: Record<string, string>) =>
  call('POST', `/api/skills/install?name=${encodeURIComponent(fileName)}`, zip(files));
const read = (id: string) => call('GET', `/api/skills/${encodeURIComponent(id)}/content`);
const remove = (id: string) => call('DELETE', `/api/skills/${encodeURIComponent(id)}`);
const list = async () => ((await call('GET', '/api/skills')) as SkillListReply).skills;
const ids = async () => (await list()).map(({ id }) => id);
/**
 * The text is both the description and the body, so the list alone shows which version is
 * installed.
 */
const skill = (name: string, text = '') => `---\nname: ${name}\ndescription: ${text}\n---\n${text}`;

async function write(file: string, text: string) {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
}

test('a skill is installed, read, replaced whole and removed', async () => {
  const first = { 'top/SKILL.md': skill('周报 助手', '一'), 'top/references/old.md': '' };
  // The space becomes a hyphen in the id, which names the folder, but stays in the name that the
  // list shows.
  expect(await install('weekly.zip', first)).toMatchObject({ ok: true, message: '已安装 周报-助手' });
  const record = { id: '周报-助手', name: '周报 助手', description: '一', source: 'local' };
  expect(await list()).toEqual([record]);
  expect(await read(record.id)).toMatchObject({
    ok: true,
    name: 'SKILL.md',
    text: first['top/SKILL.md'],
    hasOtherFiles: true,
  });

  // The `(1)` that a browser adds to a second download doesn't make this another package, so it
  // may replace the first. The old reference file must go with it, hence `hasOtherFiles` is false
  // below.
  await install('weekly (1).zip', { 'SKILL.md': skill('周报 助手', '二') });
  expect(await list()).toEqual([{ ...record, description: '二' }]);
  expect(await read(record.id)).toMatchObject({ hasOtherFiles: false });

  expect(await remove(record.id)).toMatchObject({ ok: true });
  expect(await readdir(skills)).toEqual([]);
  expect(await remove(record.id)).toMatchObject({ ok: false, status: 404 });
  expect(await read(record.id)).toMatchObject({ ok: false, status: 404 });
});

// The last column is a pattern, not the whole id. 99 characters of three bytes make 297, above the
// limit of 100, so that id is `skill-` and a hash. `../../x` first becomes `..-..-x` and then
// loses its leading dots and hyphens, which leaves `x`.
test.each<[string, string, Record<string, string>, string]>([
  ['by its name', 'a.zip', { 'SKILL.md': skill('pdf') }, 'pdf'],
  ['by its file without a name', '周报-1.2 (3).zip', { 'SKILL.md': '# 周报' }, '周报'],
  ['from a folder deeper in', 'a.zip', { 'README.md': '', 'skills/x/skill.md': skill('x') }, 'x'],
  ['with others inside it', 'a.zip', { 'SKILL.md': skill('a'), 'more/SKILL.md': '' }, 'a'],
  ['with a name that leads out', 'a.zip', { 'SKILL.md': skill('../../x') }, 'x'],
  ['with no name at all', '~.zip', { 'SKILL.md': '' }, 'skill'],
  ['with an endless name', 'a.zip', { 'SKILL.md': skill('长'.repeat(99)) }, 'skill-'],
])('a skill is found %s', async (_, fileName, files, id) => {
  expect(await install(fileName, files)).toMatchObject({ ok: true });
  expect(await ids()).toEqual([expect.stringMatching(id)]);
  expect(await readdir(skills)).toEqual(await ids());
});

test('packages that can’t be installed say what to do', async () => {
  expect(await install('a.zip', { 'manifest.json': '{}' })).toMatchObject({
    status: 400,
    message: expect.stringContaining('包里没有 SKILL.md'),
  });
  // 501 skills, one more than a package may hold. Their heads are empty, so each takes its id from
  // its folder.
  const endless = Object.fromEntries(Array.from({ length: 501 }, (_, at) => [`s${at}/SKILL.md`, '']));
  expect((await install('endless.zip', endless)).message).toContain('最多能装 500 个');
  await install('mine.zip', { 'SKILL.md': skill('pdf', 'mine') });
  // `PDF` and `pdf` count as the same id, since some file systems don't tell them apart. As the
  // installed one came from another package, it stays.
  expect(await install('theirs.zip', { 'SKILL.md': skill('PDF', 'theirs') })).toMatchObject({
    status: 400,
    message: expect.stringContaining('已经有从别的包里装的技能「pdf」'),
  });
  // A plain file in the place of the skill's folder blocks the install as well, and is still there
  // afterwards.
  await write(join(skills, 'notes'), 'notes');
  expect(await install('notes.zip', { 'SKILL.md': skill('notes') })).toMatchObject({ status: 400 });
  expect(await list()).toMatchObject([{ id: 'pdf', description: 'mine' }]);
  expect(await readdir(skills)).toEqual(['notes', 'pdf']);
  // This package is itself named after the skill, and here the install goes through, although the
  // old one came from `mine.zip`. The folder takes on the new spelling.
  expect(await install('pdf.zip', { 'SKILL.md': skill('PDF', 'new') })).toMatchObject({ ok: true });
  expect(await list()).toMatchObject([{ id: 'PDF', description: 'new' }]);
});

test('the user’s own folders are skills, and so are those in plug-ins', async () => {
  const elsewhere = join(server.workspace, 'draft');
  await write(join(elsewhere, 'SKILL.md'), skill('draft'));
  // A link directly in the skills folder counts as a skill: its id is the link's name, while the
  // shown name comes from the head.
  await symlink(elsewhere, join(skills, 'linked'));
  // The skill lies one folder deeper and has no head. Its id is still the outer folder, and its
  // name falls back to the folder that holds the file.
  await write(join(skills, '写 信', '写 信', 'Skill.md'), '# 写信');
  await write(join(skills, '.hidden', 'SKILL.md'), '');
  // The plug-in's id comes from its manifest, so the owner is `tarot` and not the folder's name.
  // `whole` has no manifest and goes by its folder.
  await write(join(mods, 'tarot-1.0', 'manifest.json'), '{"id":"tarot"}');
  await write(join(mods, 'tarot-1.0', 'skills', '牌阵', 'SKILL.md'), skill('牌阵'));
  await write(join(mods, 'whole', 'SKILL.md'), '');
  expect(await list()).toEqual([
    { id: 'linked', name: 'draft', description: '', source: 'local' },
    { id: '写 信', name: '写 信', description: '', source: 'local' },
    { id: 'tarot/skills/牌阵', name: '牌阵', description: '', source: 'mod', owner: 'tarot' },
    { id: 'whole/whole', name: 'whole', description: '', source: 'mod', owner: 'whole' },
  ]);
  expect(await read('tarot/skills/牌阵')).toMatchObject({ ok: true, text: skill('牌阵') });
  // Skills of plug-ins can be read here but not removed.
  expect(await remove('tarot/skills/牌阵')).toMatchObject({ ok: false, status: 404 });
  // Only the link goes; the folder that it leads to keeps its files.
  await remove('linked');
  expect(await readFile(join(elsewhere, 'SKILL.md'), 'utf8')).toBe(skill('draft'));
});

test('nothing but the files of skills can be read', async () => {
  await write(join(skills, 'a', 'SKILL.md'), '');
  await mkdir(join(skills, 'b'));
  // A link in the place of the skill's file could show any file of the server, here its database,
  // so it doesn't count as a skill.
  await symlink(join(server.dataDir, 'ostrel.sqlite'), join(skills, 'b', 'SKILL.md'));
  await mkdir(join(skills, 'c', 'SKILL.md'), { recursive: true });
  expect(await ids()).toEqual(['a']);
  // Besides the two broken folders, these ids try to name the skills folder itself, its parent, a
  // file within a skill, and a skill by a detour. The id is also the message of a failed check,
  // which tells the cases apart.
  for (const id of ['b', 'c', '.', '..', 'a/SKILL.md', '../skills/a', '']) {
    expect((await read(id)).status, id).toBe(404);
    expect((await remove(id)).status, id).toBe(404);
  }
  expect(await readdir(skills)).toEqual(['a', 'b', 'c']);
});

test('a collection is installed whole or not at all', async () => {
  const collection = { 'README.md': '', 'skills/a/SKILL.md': skill('a'), 'skills/b/SKILL.md': '' };
  // A second copy of `a`, as some packages hold one for each program. Its id differs only in case,
  // so the whole folder is dropped, including `more.md`, and `a` has no other files.
  const copies = { '.other/skills/a/SKILL.md': skill('A'), '.other/skills/a/more.md': '' };
  expect(await install('all.zip', { ...collection, ...copies })).toMatchObject({ message: '已安装 2 个技能' });
  expect(await ids()).toEqual(['a', 'b']);
  expect((await read('a')).hasOtherFiles).toBe(false);
  // One blocked skill is enough to refuse the package. The message names each obstacle: the file
  // `c`, and `a` and `b`, which belong to `all.zip`.
  await write(join(skills, 'c'), '');
  const more = { ...collection, 'skills/c/SKILL.md': '' };
  expect((await install('others.zip', more)).message).toMatch(/已经有「c」了.*从别的包里装的技能「a」「b」/);
  await rm(join(skills, 'c'));
  await remove('a');
  // `a` would be free now, but `b` still belongs to the other package, so neither is installed.
  expect(await install('others.zip', collection)).toMatchObject({ status: 400 });
  expect(await ids()).toEqual(['b']);
  // The package that brought `b` may replace it, and `a` comes back with it.
  expect(await install('all.zip', collection)).toMatchObject({ ok: true });
  expect(await ids()).toEqual(['a', 'b']);
});

test('a server that is killed while it installs leaves all old skills or all new ones', async () => {
  const names = Array.from({ length: 30 }, (_, at) => `s${at}`);
  const version = (text: string) =>
    install('all.zip', Object.fromEntries(names.map((name) => [`${name}/SKILL.md`, skill(name, text)])));
  // One full version is in place before the first kill, so there are always old skills to fall
  // back on.
  await version('1');
  for (let round = 0; round < 8; round += 1) {
    const installs = async () => {
      for (;;) for (const text of ['1', '2']) await version(text);
    };
    // The kill breaks the request that is under way, which ends the endless loop; that error is
    // expected.
    const cut = installs().catch(() => {});
    // Waits from 50 to 141 milliseconds, so that the kills hit different moments of an install.
    await new Promise((wait) => setTimeout(wait, 50 + round * 13));
    await server.kill();
    // The loop has to be over before the restart, or its next request could reach the new process.
    await cut;
    await server.start();
    const found = await list();
    expect(found).toHaveLength(names.length);
    // A single description among all 30 means that no skill of one version lies next to one of the
    // other. The folder check below also rules out leftovers of the cut install.
    expect(new Set(found.map(({ description }) => description)).size).toBe(1);
    expect((await readdir(skills)).sort()).toEqual(names.toSorted());
  }
});
