import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isSameId } from '../../common/plugins/ids.ts';
import { PackageError } from '../../common/plugins/zip.ts';
import type { SkillRecord } from '../../common/protocol/plugins.ts';
import { Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Mods } from '../plugins/mods.ts';
import { openFolders } from '../plugins/swap.ts';
import { findSkills, type FoundSkill, isPassedOver } from './find.ts';
import { readSkillPackage, type SkillPackage } from './package.ts';

/**
 * How deep an installed skill may lie in its folder: programs that unpack an archive often put its folder into another
 * one.
 */
const DEPTH = 1;
/** How deep a plug-in's skill may lie, as in `skills/<name>/SKILL.md`. */
const DEPTH_IN_PLUGINS = 2;

/** The file in an installed skill's folder that names its package. */
const ORIGIN = '.package';

interface Skill {
  id: string;
  found: FoundSkill;
  /** The plug-in that brings the skill. */
  owner?: string;
}

export type Skills = ReturnType<typeof openSkills>;

/** The texts from which the persona learns something: the user's own, a folder each, and those that plug-ins bring. */
export function openSkills(folder: string, lastImport: string, mods: Mods, log: Log) {
  const { inTurn, withDraft, putAllInPlace, remove, importFolder, finishImport } = openFolders(folder, {
    lastImport,
    onFailedRecovery: (error) => log.error('Skill', `技能目录没能整理好：${error.message}`),
  });

  async function local(): Promise<Skill[]> {
    const ids = (await readdir(folder)).filter((name) => !isPassedOver(name)).sort();
    const skills = ids.map(async (id) => {
      const found = await findSkills(join(folder, id), DEPTH);
      return found.length === 1 ? { id, found: found[0]! } : [];
    });
    return (await Promise.all(skills)).flat();
  }

  async function ofPlugins(): Promise<Skill[]> {
    const { plugins } = await mods.list();
    const search = async ({ id: owner, dir }: (typeof plugins)[number]) => {
      const found = await findSkills(join(mods.folder, dir), DEPTH_IN_PLUGINS);
      return found.map((skill) => ({ id: `${owner}/${skill.path || owner}`, found: skill, owner }));
    };
    return (await mods.whileSettled(() => Promise.all(plugins.map(search)))).flat();
  }

  const all = async () => (await Promise.all([inTurn(local), ofPlugins()])).flat();

  /**
   * Refuses a package that would replace another one's skill without naming it in its file name: the user doesn't
   * expect that.
   */
  async function checkPlaces({ ids, namedId }: SkillPackage) {
    const skills = (await local()).map(({ id }) => id);
    const taken = (await readdir(folder)).filter((name) => ids.some((id) => isSameId(id, name)));
    let strangers = '';
    let others = '';
    for (const name of taken) {
      const origin = await readFile(join(folder, name, ORIGIN), 'utf8').catch(() => name);
      if (!skills.includes(name)) strangers += `「${name}」`;
      else if (!isSameId(namedId, name) && !isSameId(namedId, origin)) others += `「${name}」`;
    }
    const reasons = [
      strangers && `skills/ 里已经有${strangers}了，但不是技能，请先移走`,
      others && `已经有从别的包里装的技能${others}了，要换成这个包里的，请先卸载`,
    ].filter(Boolean);
    if (reasons.length > 0) throw new PackageError(`${reasons.join('；')}。然后再上传一次`);
  }

  return {
    folder,
    /** The user's own skills, by their ids. */
    local: () => inTurn(local),
    importFolder,
    finishImport,

    list: async (): Promise<SkillRecord[]> =>
      (await all()).map(({ id, found: { name, description }, owner }) => ({
        id,
        name,
        description,
        ...(owner ? { source: 'mod', owner } : { source: 'local' }),
      })),

    async read(id: string): Promise<{ text: string; hasOtherFiles: boolean }> {
      const skill = (await all()).find((each) => each.id === id);
      if (!skill) throw new Refused(404, 'NO_SKILL', `没有这个技能（可能已经卸载了）：${id}`);
      const files = (await readdir(dirname(skill.found.file))).filter((name) => !name.startsWith('.'));
      return { text: await readFile(skill.found.file, 'utf8'), hasOtherFiles: files.length > 1 };
    },

    /** Installs a package. Rejects with a `PackageError`. */
    async install(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<SkillPackage> {
      const unpacked = await readSkillPackage(zip, fileName);
      const { ids, files, namedId } = unpacked;
      const origins = ids.map((id) => ({ path: `${id}/${ORIGIN}`, data: new TextEncoder().encode(namedId) }));
      await withDraft([...files, ...origins], (draft) =>
        inTurn(async () => {
          await checkPlaces(unpacked);
          await putAllInPlace(draft);
        }),
      );
      log.info('Skill', `安装了技能 ${ids.join('、')}`);
      return unpacked;
    },

    remove: (id: string) =>
      inTurn(async () => {
        if (!(await local()).some((skill) => skill.id === id)) {
          throw new Refused(404, 'NO_SKILL', `没有这个技能，或者它是插件带来的：${id}`);
        }
        await remove(id);
        log.info('Skill', `删除了技能 ${id}`);
      }),
  };
}
