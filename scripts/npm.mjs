/** Installs packages with the npm that has started this command. */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findNode } from './find-node.mjs';
import { fail } from './project.mjs';

/**
 * Has npm, running on the Node `runner`, install what a folder's lock file names, unless that hasn't changed since the last
 * time. The user reads that `what` is being installed. Returns whether all is there, which `isWhole` decides in the end.
 */
export function installFolder(what, folder, runner, isWhole, ...options) {
  const lock = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .digest('hex');
  const stamp = join(folder, 'node_modules/.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock && findNode()) return true;
  console.log(`正在安装${what}（只有第一次和更新之后需要）……`);
  // `npm install` would rewrite the lock file, each version of npm in its own way.
  if (npm(runner, folder, ['ci', '--include=dev', '--include=optional', ...options]) !== 0 || !isWhole()) {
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
export function npm(runner, folder, command) {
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
