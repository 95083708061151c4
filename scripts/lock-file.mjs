/** Reads which packages npm should install on this machine. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** npm chooses packages by these; their names are those of its lock files. */
export const MACHINE = { os: process.platform, cpu: process.arch, libc: findLibc() };

/** Programs for one of Linux's two C libraries don't run with the other. */
function findLibc() {
  if (process.platform !== 'linux') return undefined;
  const loaded = '/proc/self/maps';
  return existsSync(loaded) && readFileSync(loaded, 'latin1').includes('/ld-musl-') ? 'musl' : 'glibc';
}

/** The packages of a folder's lock file that are meant for this machine: name, version and folder of each. */
export function packagesIn(folder) {
  const { packages } = JSON.parse(readFileSync(join(folder, 'package-lock.json'), 'utf8'));
  return Object.keys(packages)
    .filter((path) => path && Object.keys(MACHINE).every((key) => fits(packages[path][key], MACHINE[key])))
    .map((path) => ({
      name: path.split('node_modules/').pop(),
      version: packages[path].version,
      folder: join(folder, path),
    }));
}

const fits = (wanted, own) => !wanted || !own || [].concat(wanted).includes(own);

/** Those of them that aren't there. npm leaves out a package that is meant for some machines only if its download fails. */
export const missingIn = (folder) => packagesIn(folder).filter((found) => !existsSync(found.folder));
