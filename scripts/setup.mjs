/** Builds what every command needs. */
import { existsSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fail, ROOT } from './project.mjs';
import { run } from './run.mjs';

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
