/**
 * Installs what every command needs. Runs on the machine's own Node, so its syntax, like that of `setup.mjs`, `run.mjs` and
 * `start.mjs`, is one that old versions read, too: they can then say what to install.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, unlinkSync, writeFileSync } from 'node:fs';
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
  const hasEnded = install(' Node.js', NODE_FOLDER, process.execPath, () => true);
  if (!hasEnded || !findNode()) {
    // npm doesn't say why a package is missing that is there for some machines only. Here it does.
    if (hasEnded) npm(process.execPath, NODE_FOLDER, ['cache', 'add', `node@${NODE_VERSION}`]);
    const own = `这台电脑上的是 ${process.versions.node}`;
    fail(
      `没能装好 Node.js。请检查网络后再试一次，或者到 https://nodejs.org 安装 ${NODE_VERSION} 以上的版本（${own}）。`,
    );
  }
  // For the same reason, a download that failed may only show here. It takes half a second.
  const canBuild = () => {
    const args = ['--input-type=module', '-e', "import 'vite'; import '@tailwindcss/vite'"];
    return spawnSync(findNode(), args, { cwd: ROOT }).status === 0;
  };
  // npm leaves out packages that don't run on the Node that it runs on itself.
  if (!install('依赖', ROOT, findNode(), canBuild)) fail('依赖没有装好。请再试一次；还是不行，就检查一下网络。');
}

/** Has npm, running on `runner`, install what a folder's lock file names. Returns whether all is there. */
function install(what, folder, runner, isWhole) {
  const lock = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .digest('hex');
  const stamp = join(folder, 'node_modules/.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock && findNode()) return true;
  console.log(`正在安装${what}（只有第一次和更新之后需要）……`);
  // `npm install` would rewrite the lock file, each version of npm in its own way.
  if (npm(runner, folder, ['ci', '--include=dev', '--include=optional']) !== 0 || !isWhole()) {
    // Another `npm start` may have written it meanwhile.
    if (existsSync(stamp)) unlinkSync(stamp);
    return false;
  }
  // If there is none for this machine, npm may leave out the folder, too.
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, lock);
  return true;
}

/** Runs npm and returns its exit status. */
function npm(runner, folder, command) {
  const program = process.env.npm_execpath;
  if (!/npm-cli\.js$/.test(program)) fail('第一次和更新之后，请用 npm 启动，例如 npm start。');
  // By default, npm takes many minutes to report a network that is missing or doesn't answer.
  const limits = ['--fetch-retry-mintimeout=1000', '--fetch-timeout=30000'];
  const quietly = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'];
  // After Ctrl+C, npm still tidies up for some seconds. A new start would get in its way.
  const stay = () => {};
  process.on('SIGINT', stay);
  const args = ['--no-deprecation', program, ...command, ...limits, ...quietly];
  const { status } = spawnSync(runner, args, { cwd: folder, stdio: 'inherit' });
  process.off('SIGINT', stay);
  return status;
}

export function fail(message) {
  console.error(`\n${message}\n`);
  process.exit(1);
}
