/** What builds page and server. */
import { spawnSync } from 'node:child_process';
import { findNode } from './find-node.mjs';
import { ROOT } from './project.mjs';

/**
 * Whether the installed packages can build on this machine. Asked once, right after their installation: without an error,
 * npm leaves out a package that is there for some machines only if its download has failed. It takes half a second.
 */
export function canBuild() {
  const args = ['--input-type=module', '-e', "import 'vite'; import '@tailwindcss/vite'"];
  return spawnSync(findNode(), args, { cwd: ROOT }).status === 0;
}
