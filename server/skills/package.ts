import { basename } from 'node:path';
import { fnv1a } from '../../common/fnv1a.ts';
import { idFromFileName, type PackageFile, unpackPackage } from '../../common/plugins/package.ts';
import { PackageError } from '../../common/plugins/zip.ts';
import { isSkillFile } from './find.ts';
import { readHead } from './head.ts';

interface SkillPackage {
  /** The name of its folder, and of the skill in the persona's list. */
  id: string;
  /** As the package's file name says. */
  namedId: string;
  files: PackageFile[];
}

/** The one skill of a package, wherever its folder lies in there. Rejects with a `PackageError`. */
export async function readSkillPackage(zip: Uint8Array<ArrayBuffer>, fileName: string): Promise<SkillPackage> {
  const { files } = await unpackPackage(zip, '技能');
  const heads = files.filter(({ path }) => isSkillFile(basename(path)));
  const folders = [...new Set(heads.map(({ path }) => folderOf(path)))];
  // One inside another belongs to that.
  const skills = folders.filter((folder) => !folders.some((other) => other !== folder && folder.startsWith(other)));
  const [folder, ...others] = skills;
  if (folder === undefined) {
    throw new PackageError('包里没有 SKILL.md。技能是放着 SKILL.md 的文件夹；如果这是插件，请到「插件」页上传');
  }
  if (others.length > 0) {
    throw new PackageError(
      `包里有 ${skills.length} 个技能，一次只能装一个。请解压它，把要用的文件夹放进数据目录的 skills/，或单独打包再上传`,
    );
  }
  const { name } = readHead(heads.find(({ path }) => folderOf(path) === folder)!.data);
  const namedId = idFrom(idFromFileName(fileName));
  return {
    id: idFrom(name) || namedId || 'skill',
    namedId,
    files: files
      .filter(({ path }) => path.startsWith(folder))
      .map(({ path, data }) => ({ path: path.slice(folder.length), data })),
  };
}

const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/') + 1);

/** What the file system has room for, twice in one name. */
const MAX_BYTES = 100;

/** A name that every system takes for a folder, also a Chinese one. Empty when nothing is left. */
function idFrom(name: string): string {
  const id = name
    .normalize()
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-')
    .replace(/^[-._]+|[-._]+$/g, '');
  return Buffer.byteLength(id) > MAX_BYTES ? `skill-${fnv1a(id)}` : id;
}
