/**
 * Loaded into a process before its program. Files and folders called `silent` then never answer, as on a lost drive: whoever
 * asks for them waits for the other end of a pipe. Folders called `slow` take half a second to delete.
 */
import fs, { promises } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as wait } from 'node:timers/promises';

const pipe = process.env.SILENT_PIPE;
const { lstat, realpath, rmdir } = promises;
const { statSync } = fs;
const isCalled = (name, path) => String(path).split('/').at(-1).startsWith(name);

promises.lstat = (path, ...options) => (isCalled('silent', path) ? promises.open(pipe) : lstat(path, ...options));
promises.realpath = (path) => (isCalled('silent', path) ? promises.open(pipe) : realpath(path));
promises.rmdir = (path) => wait(isCalled('slow', path) ? 500 : 0).then(() => rmdir(path));
fs.statSync = (path, ...options) => (isCalled('silent', path) ? fs.openSync(pipe) : statSync(path, ...options));
syncBuiltinESMExports();
