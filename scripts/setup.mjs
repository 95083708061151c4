/**
 * Installs and builds what every command needs. Runs on the machine's own Node, whatever its version;
 * everything after it runs on the Node that the project installs.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
const WINDOWS = process.platform === 'win32';
const NODE = join(ROOT, 'node_modules/node/bin', WINDOWS ? 'node.exe' : 'node');

/** Installs the dependencies, unless the lock file hasn't changed since the last time. */
export function installDependencies() {
  const lock = createHash('sha256')
    .update(readFileSync(join(ROOT, 'package-lock.json')))
    .digest('hex');
  const stamp = join(ROOT, 'node_modules/.installed');
  if (existsSync(NODE) && existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('正在安装依赖（只有第一次和更新之后需要）……');
  const npm = process.env.npm_execpath;
  // By default, npm takes minutes to report a missing network.
  const args = ['install', '--no-audit', '--no-fund', '--loglevel=error', '--fetch-retry-mintimeout=1000'];
  const result = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: ROOT, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: ROOT, stdio: 'inherit', shell: WINDOWS });
  if (result.status !== 0 || !existsSync(NODE)) fail('依赖没有装好。请检查网络后再试一次。');
  writeFileSync(stamp, lock);
}

/**
 * Node's arguments for the built server. By default, one large write makes the heap's young
 * generation grow to 32 MB, and it stays that large.
 */
export const SERVER = ['--max-semi-space-size=2', 'dist-server/main.js'];

/** Builds page and server, unless their sources haven't changed. */
export function build() {
  buildPage();
  buildFolder('dist-server', ['server', 'common'], ['--ssr'], '服务没有构建成功，原因见上。');
}
// Vitest calls this function by the name `setup` before all tests.
export { build as setup };

export function buildPage() {
  buildFolder('dist', ['client', 'common', 'store'], [], '页面没有构建成功，原因见上。');
}

function buildFolder(folder, sources, args, failure) {
  // Vite first empties the folder, and the stamp is written last, so that a killed build is repeated.
  const stamp = join(ROOT, folder, '.built');
  const changed = [...sources, 'vite.config.ts', 'package-lock.json'].map((name) => newest(join(ROOT, name)));
  if (existsSync(stamp) && statSync(stamp).mtimeMs > Math.max(...changed)) return;
  const started = new Date();
  // Vite refuses a second build of a project, and `npm run dev` never ends its own.
  const vite = ['node_modules/vite/bin/vite.js', 'build', '--bypass-lock', '--logLevel', 'warn'];
  // Tests also build what `npm start` will serve then, and libraries would take a test's build for development.
  if (run([...vite, ...args], { NODE_ENV: 'production' }) !== 0) fail(failure);
  writeFileSync(stamp, '');
  // What was edited during the build may not be in it.
  utimesSync(stamp, started, started);
}

function newest(path) {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return Math.max(stat.mtimeMs, ...readdirSync(path).map((name) => newest(join(path, name))));
}

/** Runs a script on the project's Node and returns its exit status. */
export function run(args, env = {}) {
  return spawnSync(NODE, args, { cwd: ROOT, stdio: 'inherit', env: { ...process.env, ...env } }).status ?? 1;
}

/** Runs a script on the project's Node in place of this command: passes on signals, and exits with its status. */
export function become(args) {
  const child = spawn(NODE, args, { cwd: ROOT, stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
  child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
  return child;
}

export function fail(message) {
  console.error(`\n${message}\n`);
  process.exit(1);
}
