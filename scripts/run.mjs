/** Runs scripts on the Node that comes with this project. */
import { spawn, spawnSync } from 'node:child_process';
import { findNode } from './find-node.mjs';
import { isParentThere } from './parent.mjs';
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
export function become(args, stdio = 'inherit') {
  const child = spawn(findNode(), args, { cwd: ROOT, stdio });
  // On Windows, they reach the script by themselves, and `kill` would end it before it has closed anything.
  const pass = (signal) => WINDOWS || child.kill(signal);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => pass(signal));
  if (process.env.npm_lifecycle_event) whenNpmEnds(() => (child.connected ? child.disconnect() : pass('SIGTERM')));
  child.on('exit', (code) => {
    const exit = () => process.exit(code === null ? 1 : code);
    // Its last words may still be on their way.
    if (child.connected) child.on('disconnect', exit);
    else exit();
  });
  return child;
}

/** Who ends npm only ends its shell by that, the parent of this process, and many shells don't pass it on. */
function whenNpmEnds(end) {
  let isGone = false;
  const watch = setInterval(() => {
    if (isGone) end();
    // If npm went with the terminal, word of that is on its way here, too.
    isGone = !isParentThere();
  }, 500);
  // Then the script itself decides whether it ends.
  process.on('SIGHUP', () => clearInterval(watch));
}

/** Runs the built server in place of this command, and prints what it says, so that it never waits for a terminal. */
export function serve() {
  // npm may have ended while something was installed or built. The next start would find the data in use.
  if (process.env.npm_lifecycle_event && !isParentThere()) process.exit(1);
  // Node would write its warnings directly.
  const args = ['--no-warnings', ...SERVER, '--print-through-parent'];
  const child = become(args, ['inherit', 'inherit', 'inherit', 'ipc']);
  child.on('message', ({ stream, text }) =>
    // The server counts what is still to be printed. It may have ended meanwhile.
    process[stream].write(text, () => child.send(text.length, () => {})),
  );
  // The terminal may be gone, or the disk full to which the output goes.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}
