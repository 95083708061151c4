/** Runs scripts on the Node that comes with this project. */
import { spawn, spawnSync } from 'node:child_process';
import { findNode } from './find-node.mjs';
import { ROOT, WINDOWS } from './project.mjs';

/**
 * Node's arguments for the built server. By default, one large write makes the heap's young
 * generation grow to 32 MB, and it stays that large.
 */
export const SERVER = ['--max-semi-space-size=2', 'dist-server/main.js'];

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
