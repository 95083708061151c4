import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The files of a plug-in in `test/plugins/`, by name. */
export function sampleFiles(plugin: string): Record<string, Uint8Array> {
  const folder = join(import.meta.dirname, 'plugins', plugin);
  return Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name))]));
}
