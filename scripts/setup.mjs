/** Builds what every command needs, and runs scripts. */
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fail, findNode, ROOT, WINDOWS } from './install.mjs';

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

/** Runs a script and returns its exit status. */
export function run(args, env = {}) {
  const { status } = spawnSync(findNode(), args, { cwd: ROOT, stdio: 'inherit', env: { ...process.env, ...env } });
  return status === null ? 1 : status;
}

/** Runs a script in place of this command: passes on signals, and exits with its status. */
export function become(args) {
  const child = spawn(findNode(), args, { cwd: ROOT, stdio: 'inherit' });
  // On Windows, they reach the script by themselves, and `kill` would end it before it has closed anything.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => WINDOWS || child.kill(signal));
  child.on('exit', (code) => process.exit(code === null ? 1 : code));
  return child;
}
