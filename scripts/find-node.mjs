/** Finds the Node on which all else runs. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, WINDOWS } from './project.mjs';

/** The folder whose packages are one and the same Node, each for other machines. npm installs the one that fits. */
export const NODE_FOLDER = join(ROOT, 'scripts/node');
export const [NODE_VERSION] = Object.values(
  JSON.parse(readFileSync(join(NODE_FOLDER, 'package.json'), 'utf8')).optionalDependencies,
);

let node;

/** The Node on which all else runs. Machines for which there is none use their own; undefined if that is too old. */
export function findNode() {
  return (node = node || installedNode() || ownNode());
}

function installedNode() {
  const packages = join(NODE_FOLDER, 'node_modules');
  const programs = (existsSync(packages) ? readdirSync(packages) : []).map((name) =>
    join(packages, name, 'bin', WINDOWS ? 'node.exe' : 'node'),
  );
  // Some kinds of Linux can't run the one for Linux.
  return programs.find((program) => spawnSync(program, ['--version']).status === 0);
}

/** Older versions lack functions, and some cut the user's texts short when they store them. */
const ownNode = () =>
  process.versions.node.localeCompare(NODE_VERSION, 'en', { numeric: true }) < 0 ? undefined : process.execPath;
