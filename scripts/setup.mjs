/**
 * What every command needs first. Runs on whatever Node the machine has; everything after it
 * runs on the Node that the project brings along.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
const WINDOWS = process.platform === 'win32';
const NODE = join(ROOT, 'node_modules/node/bin', WINDOWS ? 'node.exe' : 'node');

/** Installs the dependencies, unless those of this lock file are there already. */
export function installDependencies() {
  const lock = createHash('sha256')
    .update(readFileSync(join(ROOT, 'package-lock.json')))
    .digest('hex');
  const stamp = join(ROOT, 'node_modules/.installed');
  if (existsSync(NODE) && existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('正在安装依赖（只有第一次和更新之后需要）……');
  const npm = process.env.npm_execpath;
  // Without a network, npm would say so only after minutes.
  const args = ['install', '--no-audit', '--no-fund', '--loglevel=error', '--fetch-retry-mintimeout=1000'];
  const result = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: ROOT, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: ROOT, stdio: 'inherit', shell: WINDOWS });
  if (result.status !== 0 || !existsSync(NODE)) fail('依赖没有装好。请检查网络后再试一次。');
  writeFileSync(stamp, lock);
}

/**
 * What Node is given to run the built server. Its heap's young generation stays small: after one
 * large write it would otherwise hold on to some 20 MB that it never needs again.
 */
export const SERVER = ['--max-semi-space-size=2', 'dist-server/main.js'];

/** Builds page and server, each unless nothing that it is made of has changed. */
export function build() {
  buildPage();
  buildFolder('dist-server', ['server', 'common'], ['--ssr'], '服务没有构建成功，原因见上。');
}
// Vitest's name for what runs before all tests.
export { build as setup };

export function buildPage() {
  buildFolder('dist', ['client', 'common'], [], '页面没有构建成功，原因见上。');
}

function buildFolder(folder, sources, args, failure) {
  // Vite empties the folder first and the stamp comes last, so a build that was killed is never taken for a whole one.
  const stamp = join(ROOT, folder, '.built');
  const changed = [...sources, 'vite.config.ts', 'package-lock.json'].map((name) => newest(join(ROOT, name)));
  if (existsSync(stamp) && statSync(stamp).mtimeMs > Math.max(...changed)) return;
  const started = new Date();
  if (run(['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn', ...args]) !== 0) fail(failure);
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

/** Runs a script on the project's Node as this command: signals reach it, and its end is ours. */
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
