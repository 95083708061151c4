import { mkdir, readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { PackageError } from '../../common/plugins/zip.ts';
import type { SkillRecord } from '../../common/protocol.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Mods } from '../plugins/mods.ts';
import { putInPlace, recover, removeFolder, withDraft } from '../plugins/swap.ts';
import { findSkills, type FoundSkill, isPassedOver } from './find.ts';
import { readSkillPackage } from './package.ts';

/** Programs that unpack an archive often put its folder into another one. */
const DEPTH = 1;
/** `skills/<name>/SKILL.md` */
const DEPTH_IN_PLUGINS = 2;

/** In the folder of an installed skill: the name of its package. */
const ORIGIN = '.package';

type Skill = SkillRecord & Pick<FoundSkill, 'file'>;

/** Texts from which the persona learns something: the user's own, a folder each, and those that plug-ins bring. */
export function openSkills(folder: string, mods: Mods, log: Log) {
  let latest: Promise<unknown> = Promise.resolve();

  /** One change or list at a time, so that none finds a skill half replaced. */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    // The user may have deleted the whole folder.
    const done = latest.then(() => mkdir(folder, { recursive: true })).then(work);
    latest = done.catch(() => {});
    return done;
  }

  const recovered = inTurn(() => recover(folder)).catch((error: Error) =>
    log.error('Skill', `技能目录没能整理好：${error.message}`),
  );

  async function local(): Promise<Skill[]> {
    const ids = (await readdir(folder)).filter((name) => !isPassedOver(name)).sort();
    const skills = ids.map(async (id) => {
      const found = await findSkills(join(folder, id), DEPTH);
      return found.length === 1 ? found.map((skill) => record(skill, { id, source: 'local' })) : [];
    });
    return (await Promise.all(skills)).flat();
  }

  async function ofPlugins(): Promise<Skill[]> {
    const { plugins } = await mods.list();
    const search = async ({ id: owner, dir }: (typeof plugins)[number]) => {
      const found = await findSkills(join(mods.folder, dir), DEPTH_IN_PLUGINS);
      return found.map((skill) => record(skill, { id: `${owner}/${skill.path || owner}`, source: 'mod', owner }));
    };
    return (await mods.whileSettled(() => Promise.all(plugins.map(search)))).flat();
  }

  const all = async () => (await Promise.all([inTurn(local), ofPlugins()])).flat();

  /** The folders that a package replaces. */
  async function replacedBy(id: string, namedId: string): Promise<string[]> {
    const replaced = (await local()).filter((skill) => isSame(skill.id, id));
    for (const skill of replaced) {
      const origin = await readFile(join(folder, skill.id, ORIGIN), 'utf8').catch(() => skill.id);
      // As with plug-ins: else the user didn't expect it.
      if (!isSame(namedId, id) && !isSame(namedId, origin)) {
        throw new PackageError(`已经有另一个包装的技能「${skill.id}」了。要换成这个，请先卸载它，再上传一次`);
      }
    }
    return replaced.map((skill) => skill.id);
  }

  return {
    list: async (): Promise<SkillRecord[]> => (await all()).map(({ file: _, ...skill }) => skill),

    async read(id: string): Promise<{ text: string; isAlone: boolean }> {
      const skill = (await all()).find((each) => each.id === id);
      if (!skill) throw new Refused(404, 'NO_SKILL', `没有这个技能（可能已经卸载了）：${id}`);
      const files = (await readdir(dirname(skill.file))).filter((name) => !name.startsWith('.'));
      return { text: await readFile(skill.file, 'utf8'), isAlone: files.length === 1 };
    },

    /** Rejects with a `PackageError`. */
    async install(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<{ id: string }> {
      const { id, namedId, files } = await readSkillPackage(zip, fileName);
      const origin = { path: ORIGIN, data: new TextEncoder().encode(namedId) };
      // It deletes drafts.
      await recovered;
      await withDraft(folder, [...files, origin], (draft) =>
        inTurn(async () => putInPlace(folder, draft, id, await replacedBy(id, namedId))),
      );
      log.info('Skill', `安装了技能 ${id}`);
      return { id };
    },

    remove: (id: string) =>
      inTurn(async () => {
        if (!(await local()).some((skill) => skill.id === id)) {
          throw new Refused(404, 'NO_SKILL', `没有这个技能，或者它是插件带来的：${id}`);
        }
        await removeFolder(folder, id);
        log.info('Skill', `删除了技能 ${id}`);
      }),
  };
}

/** Some systems take them for one folder. */
const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

const record = (
  { name, description, file }: FoundSkill,
  place: Pick<SkillRecord, 'id' | 'source' | 'owner'>,
): Skill => ({
  ...place,
  name,
  description,
  file,
});
