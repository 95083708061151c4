import { mkdir, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fnv1a } from '../../common/fnv1a.ts';
import { asPluginId } from '../../common/plugins/manifest.ts';
import { idFromFileName, unpackPackage } from '../../common/plugins/package.ts';
import { PackageError } from '../../common/plugins/zip.ts';
import type { SkillRecord } from '../../common/protocol.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Mods } from '../plugins/mods.ts';
import { putInPlace, recover, removeFolder, withDraft } from '../plugins/swap.ts';
import { readHead } from './head.ts';

const FILE = 'SKILL.md';
/** How deep a plug-in's folder is searched. */
const DEPTH = 4;

interface Found extends SkillRecord {
  folder: string;
}

/** Texts from which the persona learns something: the user's own, a folder each, and those that plug-ins bring. */
export function openSkills(folder: string, mods: Mods, log: Log) {
  let latest: Promise<unknown> = Promise.resolve();

  /** One change at a time, and no list while a folder is being replaced. */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = latest.then(() => mkdir(folder, { recursive: true })).then(work);
    latest = done.catch(() => {});
    return done;
  }
  inTurn(() => recover(folder)).catch((error: Error) => log.error('Skill', `技能目录没能整理好：${error.message}`));

  async function local(): Promise<Found[]> {
    const names = (await readdir(folder)).filter((name) => !name.startsWith('.')).sort();
    const found = names.map((name) => readSkill(join(folder, name), { id: name, source: 'local' }));
    return (await Promise.all(found)).filter((skill) => skill !== null);
  }

  async function ofPlugins(): Promise<Found[]> {
    const { plugins } = await mods.list();
    const found = plugins.map(async ({ id: owner, dir }) => {
      const paths = await skillFolders(join(mods.folder, dir));
      const skills = paths.map((path) =>
        readSkill(join(mods.folder, dir, path), { id: `${owner}/${path || owner}`, source: 'mod', owner }),
      );
      return (await Promise.all(skills)).filter((skill) => skill !== null);
    });
    return (await Promise.all(found)).flat();
  }

  const all = async () => [...(await inTurn(local)), ...(await ofPlugins())];

  return {
    list: async (): Promise<SkillRecord[]> =>
      (await all()).map(({ id, name, description, source, owner }) => ({ id, name, description, source, owner })),

    async read(id: string): Promise<string> {
      const skill = (await all()).find((each) => each.id === id);
      if (!skill) throw notThere(id);
      return readFile(join(skill.folder, FILE), 'utf8');
    },

    async install(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<SkillRecord> {
      const { files } = await unpackPackage(zip, '技能');
      const file = files.find(({ path }) => path === FILE);
      if (!file) throw new PackageError(`这个包里没有 ${FILE}，所以不是技能`);
      const { name } = await readHead(new TextDecoder().decode(file.data));
      const named = idFromFileName(fileName);
      const id = asPluginId(name) ?? asPluginId(named) ?? `skill-${fnv1a(named)}`;
      await withDraft(folder, files, (draft) =>
        inTurn(async () => {
          const dirs = (await readdir(folder)).filter((dir) => dir === id);
          await putInPlace(folder, draft, id, dirs);
        }),
      );
      log.info('Skill', `安装了技能 ${id}`);
      return (await readSkill(join(folder, id), { id, source: 'local' }))!;
    },

    remove: (id: string) =>
      inTurn(async () => {
        const skill = (await local()).find((each) => each.id === id);
        if (!skill) throw notThere(id);
        await removeFolder(folder, basename(skill.folder));
        log.info('Skill', `删除了技能 ${id}`);
      }),
  };
}

const notThere = (id: string) => new Refused(404, 'NO_SKILL', `没有这个技能，或者它是插件带来的：${id}`);

async function readSkill(folder: string, place: Pick<SkillRecord, 'id' | 'source' | 'owner'>): Promise<Found | null> {
  const text = await readFile(join(folder, FILE), 'utf8').catch(() => null);
  if (text === null) return null;
  const { name, description } = await readHead(text);
  return { ...place, name: name || basename(folder), description, folder };
}

/** The folders in there that hold a skill, as paths with slashes. */
async function skillFolders(root: string, path = '', depth = DEPTH): Promise<string[]> {
  const entries = await readdir(join(root, path), { withFileTypes: true }).catch(() => []);
  if (entries.some(({ name }) => name === FILE)) return [path];
  if (depth === 0) return [];
  const inner = entries.filter((entry) => entry.isDirectory() && !/^(\.|node_modules$)/.test(entry.name));
  const found = inner.map(({ name }) => skillFolders(root, path ? `${path}/${name}` : name, depth - 1));
  return (await Promise.all(found)).flat();
}
