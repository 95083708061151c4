import { open, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { MAX_HEAD_BYTES, readHead } from './head.ts';

/** Whether this is a skill's file. Authors write the name as they like. */
export const isSkillFile = (name: string) => name.toUpperCase() === 'SKILL.MD';

/**
 * Whether a folder is skipped: hidden ones, those that hold other people's code, and names that wouldn't fit into a
 * line.
 */
export const isPassedOver = (folder: string) => /^\.|^node_modules$|\p{Cc}/u.test(folder);

export interface FoundSkill {
  /** The skill's folder within the one that was searched, with slashes. Empty for that itself. */
  path: string;
  file: string;
  name: string;
  description: string;
}

/**
 * The skills in a folder and in those inside it, down to `depth`. Links in there are not followed: the persona would read
 * whatever they name.
 */
export async function findSkills(root: string, depth: number, path = ''): Promise<FoundSkill[]> {
  const folder = join(root, path);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entry = entries.find((each) => each.isFile() && isSkillFile(each.name));
  if (entry) {
    const file = join(folder, entry.name);
    const start = await readStart(file).catch(() => null);
    if (!start) return [];
    const { name, description } = readHead(start);
    // Whatever lies deeper belongs to this skill.
    return [{ path, file, name: name || basename(folder), description }];
  }
  if (depth === 0) return [];
  const inner = entries.filter((each) => each.isDirectory() && !isPassedOver(each.name));
  const found = inner.map(({ name }) => findSkills(root, depth - 1, path ? `${path}/${name}` : name));
  return (await Promise.all(found)).flat();
}

async function readStart(file: string): Promise<Uint8Array> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(new Uint8Array(MAX_HEAD_BYTES));
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}
