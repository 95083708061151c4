/**
 * Loaded into a process before its program. Files and folders called `silent` then never answer, as on a lost drive: whoever
 * asks for them waits for the other end of a pipe, beside which a file `asked` then tells so. Folders called `slow` take
 * half a second to delete.
 */
import fs, { promises } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const pipe = process.env.SILENT_PIPE;
const { lstat, realpath, rmdir } = promises;
// A whole path behind another folder, as in `/usr/bin/tmp/silent`, leads nowhere.
const isCalled = (name, path) => basename(String(path)).startsWith(name) && String(path).indexOf(dirname(pipe)) <= 0;

function note() {
  fs.writeFileSync(join(dirname(pipe), 'asked'), '');
  return pipe;
}

promises.lstat = (path, ...options) => (isCalled('silent', path) ? promises.open(note()) : lstat(path, ...options));
promises.realpath = (path) => (isCalled('silent', path) ? promises.open(note()) : realpath(path));
promises.rmdir = (path) => wait(isCalled('slow', path) ? 500 : 0).then(() => rmdir(path));
for (const name of ['statSync', 'accessSync']) {
  const ask = fs[name];
  fs[name] = (path, ...options) => (isCalled('silent', path) ? fs.openSync(note()) : ask(path, ...options));
}
syncBuiltinESMExports();
