/** Tells whether the process is still there that has started this one. Nobody else says so when it is killed. */
import { WINDOWS } from './project.mjs';

const parent = process.ppid;

export function isParentThere() {
  if (!WINDOWS) return process.ppid === parent;
  try {
    return process.kill(parent, 0);
  } catch (error) {
    return error.code !== 'ESRCH';
  }
}
