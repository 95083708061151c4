/** What builds page and server. */
import { spawnSync } from 'node:child_process';
import { existsSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findNode } from './find-node.mjs';
import { missingIn } from './lock-file.mjs';
import { explain } from './npm-failures.mjs';
import { installFolder, repairFolder } from './npm.mjs';
import { fail, ROOT } from './project.mjs';

/** Packages with which Vite does without native modules. It then takes some seconds more. */
const SUBSTITUTES = join(ROOT, 'scripts/wasm');
/** A file that is there if the system refuses native modules. */
const REFUSED = join(ROOT, 'node_modules/.native-refused');

/** Node's arguments for what has to do without native modules. Node calls its help for WebAssembly experimental. */
const PRELOAD = ['--disable-warning=ExperimentalWarning', '--import=./scripts/wasm/preload.mjs'];

const preload = () => (existsSync(REFUSED) ? PRELOAD : []);

/** Node's arguments for a build. */
export const viteBuild = () => [...preload(), 'node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn'];

/** Has Vite build, and returns whether it has worked. */
export function buildWithVite(options) {
  let result = runVite(options);
  if (result.status !== 0 && mend()) result = runVite(options);
  process.stderr.write(result.stderr);
  if (result.signal) fail(explain(result.signal, result.signal));
  return result.status === 0;
}

function runVite(options) {
  // Vite refuses a second build of a project, and `npm run dev` never ends its own.
  return spawnSync(findNode(), [...viteBuild(), '--bypass-lock', ...options], {
    cwd: ROOT,
    stdio: ['inherit', 'inherit', 'pipe'],
    encoding: 'utf8',
    // Tests also build what `npm start` will serve then, and libraries would take a test's build for development.
    env: { ...process.env, NODE_ENV: 'production' },
  });
}

/** Returns whether something was wrong with the packages, and another build is worth a try. */
function mend() {
  // A virus scanner may have removed some, or the system may refuse by now what it has run so far.
  return repairFolder('其余的文件', ROOT, findNode(), canBuild) || (!loads() && canBuild());
}

/**
 * Whether the installed packages can build on this machine. Asked once, right after their installation: without an error,
 * npm leaves out a package that is there for some machines only if its download has failed. It takes half a second.
 */
export function canBuild() {
  if (existsSync(REFUSED)) unlinkSync(REFUSED);
  if (loads()) return true;
  if (missingIn(ROOT).length > 0) return false;
  // Windows' Smart App Control, for one, refuses native modules that nobody has signed.
  if (!installSubstitutes()) return false;
  writeFileSync(REFUSED, '');
  return loads();
}

/** Without `--force`, npm takes them for another machine's. */
export const installSubstitutes = () => installFolder('备用的构建工具', SUBSTITUTES, findNode(), () => true, '--force');

function loads() {
  const args = [...preload(), '--input-type=module', '-e', "import 'vite'; import '@tailwindcss/vite'"];
  return spawnSync(findNode(), args, { cwd: ROOT }).status === 0;
}
