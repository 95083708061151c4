/**
 * Installs what every command needs. Runs on the machine's own Node, so its syntax, like that of `setup.mjs` and
 * `start.mjs`, is one that old versions read, too: they can then say what to install.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
export const WINDOWS = process.platform === 'win32';

/** The folder whose packages are one and the same Node, each for other machines. npm installs the one that fits. */
const NODE_FOLDER = join(ROOT, 'scripts/node');
const [NODE_VERSION] = Object.values(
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

/** Installs Node and the dependencies, unless the lock files haven't changed since the last time. */
export function installDependencies() {
  install(' Node.js', NODE_FOLDER, process.execPath);
  if (!findNode()) {
    const own = `这台电脑上的是 ${process.versions.node}`;
    fail(
      `没能装好 Node.js。请检查网络后再试一次，或者到 https://nodejs.org 安装 ${NODE_VERSION} 以上的版本（${own}）。`,
    );
  }
  // npm leaves out packages that don't run on the Node that it runs on itself.
  if (!install('依赖', ROOT, findNode())) fail('依赖没有装好，原因见上。请检查网络后再试一次。');
}

/** Has npm, running on `runner`, install what a folder's lock file names. Returns whether all is there. */
function install(what, folder, runner) {
  const lock = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .digest('hex');
  const stamp = join(folder, 'node_modules/.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock && findNode()) return true;
  console.log(`正在安装${what}（只有第一次和更新之后需要）……`);
  const npm = process.env.npm_execpath;
  if (!/npm-cli\.js$/.test(npm)) fail('第一次和更新之后，请用 npm 启动，例如 npm start。');
  // `npm install` would rewrite the lock file, each version of npm in its own way. By default, npm takes minutes to
  // report a missing network.
  const whole = ['--include=dev', '--include=optional'];
  const quietly = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'];
  const args = ['--no-deprecation', npm, 'ci', ...whole, ...quietly, '--fetch-retry-mintimeout=1000'];
  if (spawnSync(runner, args, { cwd: folder, stdio: 'inherit' }).status !== 0) return false;
  // If there is none for this machine, npm may leave out the folder, too.
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, lock);
  return true;
}

export function fail(message) {
  console.error(`\n${message}\n`);
  process.exit(1);
}
