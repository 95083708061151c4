import type { PluginReadmeReply } from '../protocol/plugins.ts';

/** The names of a README, in the order in which they are looked for. */
const NAMES = ['README.md', 'readme.md', 'README.txt', 'readme.txt', 'README', '说明.md'];
const MAX_BYTES = 256 * 1024;

/** Reads a plug-in's README. `open` finds a file of the plug-in's folder, or null. */
export async function readReadme(
  open: (name: string) => Promise<Pick<Blob, 'size' | 'text'> | null>,
): Promise<PluginReadmeReply> {
  for (const name of NAMES) {
    const file = await open(name);
    if (!file) continue;
    if (file.size > MAX_BYTES) return { ok: false, message: '说明文件过大（超过 256KB），已拒绝读取' };
    return { ok: true, name, text: await file.text() };
  }
  return { ok: false, message: '该插件没有 README 文件' };
}
