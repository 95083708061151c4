import { basename } from 'node:path';
import { fnv1a } from '../../common/fnv1a.ts';
import { DEVICE_NAME } from '../../common/plugins/ids.ts';
import { foldersAround, idFromFileName, type PackageFile, unpackPackage } from '../../common/plugins/package.ts';
import { PackageError } from '../../common/plugins/zip.ts';
import { withoutEnd } from '../../common/text.ts';
import { isSkillFile } from './find.ts';
import { readHead } from './head.ts';

/** The most skills in a package: each is put in place by itself, and meanwhile nobody gets a list. */
const MAX_SKILLS = 500;

export interface SkillPackage {
  /** The id in the package's file name. */
  namedId: string;
  /**
   * The ids of the package's skills, of which a collection has several. Each names a skill's folder, and the skill in
   * the persona's list.
   */
  ids: string[];
  /** The files, each in the folder of its skill. */
  files: PackageFile[];
  /** The paths in the package of what isn't installed. */
  refused: string[];
}

/** The skills of a package, wherever their folders lie in there. Rejects with a `PackageError`. */
export async function readSkillPackage(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<SkillPackage> {
  const { files, refused } = await unpackPackage(zip, '技能');
  const namedId = idFrom(idFromFileName(fileName));
  const heads = new Map(
    files.flatMap(({ path, data }) => (isSkillFile(basename(path)) ? [[foldersAround(path).at(-1)!, data]] : [])),
  );
  /** The folder of the skill to which a file belongs. A skill inside another one is a part of that. */
  const skillFolderOf = (path: string) => foldersAround(path).find((folder) => heads.has(folder));

  const ids = new Map<string, string>();
  const known = new Set<string>();
  for (const [folder, data] of heads) {
    if (skillFolderOf(folder) !== folder) continue;
    const id = idFrom(readHead(data).name) || idFrom(basename(folder)) || namedId || 'skill';
    // Some packages hold the same skill once for each program that reads it.
    if (!known.has(id.toLowerCase())) ids.set(folder, id);
    known.add(id.toLowerCase());
  }
  if (ids.size === 0) {
    throw new PackageError('包里没有 SKILL.md。技能是放着 SKILL.md 的文件夹；如果这是插件，请到「插件」页上传');
  }
  if (ids.size > MAX_SKILLS) throw new PackageError(`包里有 ${ids.size} 个技能，一次最多能装 ${MAX_SKILLS} 个`);
  const own = files.flatMap(({ path, data }) => {
    const folder = skillFolderOf(path) ?? '';
    const id = ids.get(folder);
    return id ? { path: `${id}/${path.slice(folder.length)}`, data } : [];
  });
  return { namedId, ids: [...ids.values()], files: own, refused };
}

/** The longest id: file systems have room for two in one name. */
const MAX_BYTES = 100;

/** An id for a skill: a name that every system takes for a folder, also a Chinese one. Empty when nothing is left. */
function idFrom(name: string): string {
  const plain = name.normalize().replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-');
  const id = withoutEnd(plain.replace(/^[-._]+/, ''), /[-._]/);
  return Buffer.byteLength(id) > MAX_BYTES || DEVICE_NAME.test(id) ? `skill-${fnv1a(id)}` : id;
}
