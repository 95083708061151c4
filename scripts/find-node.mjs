/** Finds the Node on which all else runs. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, WINDOWS } from './project.mjs';

/** The folder that has a Node as a package for each kind of machine. npm installs the one that fits. */
export const NODE_FOLDER = join(ROOT, 'scripts/node');

/** From which release on each line of Node is without known security holes. */
const SAFE_RELEASES = { 24: 24, 26: 15 };

/** Node's exit status where it doesn't know an option. */
const INVALID_ARGUMENT = 9;

const compare = (a, b) => a.localeCompare(b, 'en', { numeric: true });

/** Older versions lack functions, and some cut the user's texts short when they store them. */
const [OLDEST] = Object.values(
  JSON.parse(readFileSync(join(NODE_FOLDER, 'package.json'), 'utf8')).optionalDependencies,
).sort(compare);

export function isSafe(version) {
  const [major, minor] = version.split('.').map(Number);
  return minor >= SAFE_RELEASES[major] || major > Math.max(...Object.keys(SAFE_RELEASES));
}

let chosen;

/** The program of the Node on which all else runs; undefined if there is none yet, and the machine's own is too old. */
export function findNode(looksAgain = false) {
  if (looksAgain) chosen = undefined;
  const node = chooseNode();
  return node && node.program;
}

/** The version of that Node if it has known security holes. */
export function unsafeVersion() {
  const { version } = chooseNode();
  return isSafe(version) ? undefined : version;
}

/** The packaged one has been tried most. Where it has known holes, a safe one of the machine's own goes first. */
function chooseNode() {
  if (chosen) return chosen;
  const own = { program: process.execPath, version: process.versions.node };
  const nodes = [...packagedNodes(), own].filter(({ version }) => compare(version, OLDEST) >= 0);
  const node = nodes.find(({ version }) => isSafe(version)) || nodes[0];
  // A better one may yet be installed.
  if (node !== own || isSafe(own.version)) chosen = node;
  return node;
}

function packagedNodes() {
  const packages = join(NODE_FOLDER, 'node_modules');
  const names = existsSync(packages) ? readdirSync(packages).filter((name) => !name.startsWith('.')) : [];
  return (
    names
      .map((name) => join(packages, name, 'bin', WINDOWS ? 'node.exe' : 'node'))
      .map((program) => ({ program, version: versionOf(program) }))
      // Some kinds of Linux can't run the one for Linux.
      .filter(({ version }) => version)
  );
}

function versionOf(program) {
  const { status, stdout } = spawnSync(program, ['--version'], { encoding: 'utf8' });
  if (status === INVALID_ARGUMENT && process.env.NODE_OPTIONS) {
    // The user has set them for their own Node, and this one doesn't know them.
    delete process.env.NODE_OPTIONS;
    return versionOf(program);
  }
  return status === 0 ? stdout.trim().slice(1) : '';
}
