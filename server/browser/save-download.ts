/** Puts what her browser has downloaded among the user's files. The file worker does this. */
import { randomUUID } from 'node:crypto';
import { copyFile, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder } from '../agent/files/make-folder.ts';
import { numbered } from '../agent/files/numbered.ts';
import { rename } from '../patience.ts';

/** Moves a whole file into a folder, under its own name or, if that is taken, a numbered one. Returns its new path. */
export async function saveDownload(file: string, folder: string, name: string): Promise<string> {
  await makeFolder(folder);
  const draft = join(folder, `.ostrel-${randomUUID()}.tmp`);
  const made = [draft];
  try {
    // The folder may lie on another disk. Both ways keep the system's mark that the file comes from the web.
    await rename(file, draft).catch(async () => {
      await copyFile(file, draft);
      await rm(file);
    });
    const path = await takeName(folder, name);
    made.push(path);
    await rename(draft, path);
    return path;
  } catch (error) {
    for (const each of made) await rm(each, { force: true });
    throw error;
  }
}

/** Makes an empty file that nobody else has, since renaming would replace whatever is there. */
async function takeName(folder: string, name: string): Promise<string> {
  for (let count = 0; ; count++) {
    const path = join(folder, numbered(name, count));
    try {
      await (await open(path, 'wx')).close();
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
