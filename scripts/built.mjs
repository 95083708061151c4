/** Knows by their content whether sources have changed since they were built. */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** What systems and editors leave in folders. */
const STRAY = /^[.#]|~$|^(thumbs\.db|desktop\.ini)$/i;

/** Whether a folder still holds what these sources, named from `root`, were built into. */
export function isBuilt(root, folder, sources) {
  const stamp = join(root, folder, '.built');
  const built = readStamp(stamp);
  if (!built || !built.files.every(([file, size]) => sizeOf(join(root, file)) === size)) return false;
  const files = list(root, sources);
  const dates = datesOf(files);
  if (dates === built.dates) return true;
  // An update may bring files that are older than the build, and a copy of the folder has other dates.
  if (contentOf(root, files) !== built.content) return false;
  try {
    writeFileSync(stamp, JSON.stringify({ ...built, dates }));
  } catch {
    // In a folder that can't be written, each start reads them.
  }
  return true;
}

/** Remembers what `build` makes of the sources. Whatever changes meanwhile may not be in it. */
export function remember(root, folder, sources, build) {
  const files = list(root, sources);
  const before = { dates: datesOf(files), content: contentOf(root, files) };
  build();
  const result = list(root, [folder]).map(({ name, stat }) => [name, stat.size]);
  writeFileSync(join(root, folder, '.built'), JSON.stringify({ ...before, files: result }));
}

function readStamp(stamp) {
  try {
    return JSON.parse(readFileSync(stamp, 'utf8'));
  } catch {
    // There is none, or it is of an earlier version.
    return undefined;
  }
}

const sizeOf = (file) => (existsSync(file) ? statSync(file).size : undefined);

/** The files below these paths. */
function list(root, names) {
  return names.flatMap((name) => {
    const stat = statSync(join(root, name));
    if (!stat.isDirectory()) return [{ name, stat }];
    const inside = readdirSync(join(root, name)).filter((entry) => !STRAY.test(entry));
    return list(
      root,
      inside.sort().map((entry) => `${name}/${entry}`),
    );
  });
}

/** Also changes with a file whose own date is kept. */
const datesOf = (files) =>
  digest(files.map(({ name, stat }) => `${name} ${stat.size} ${stat.mtimeMs} ${stat.ctimeMs}`));

const contentOf = (root, files) =>
  digest(files.flatMap(({ name, stat }) => [`${name} ${stat.size}\n`, readFileSync(join(root, name))]));

function digest(parts) {
  const hash = createHash('sha256');
  for (const part of parts) hash.update(part);
  return hash.digest('hex');
}
