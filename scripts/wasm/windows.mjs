/**
 * WebAssembly only knows paths that begin with a slash. On Windows, these lie on the current drive. So Vite gets to see all
 * paths without their drive, and takes the system for Linux.
 */
import fs from 'node:fs';
import { registerHooks, syncBuiltinESMExports } from 'node:module';
import url from 'node:url';
// Goes by the system, too, when it is loaded.
import './wasi.cjs';

const withoutDrive = (path) => path.replace(/^[a-z]:/i, '').replaceAll('\\', '/');

const { cwd } = process;
const drive = cwd().slice(0, 2);
process.cwd = () => withoutDrive(cwd());
Object.defineProperty(process, 'platform', { value: 'linux' });

const { fileURLToPath, pathToFileURL } = url;
url.fileURLToPath = (address, options) => withoutDrive(fileURLToPath(address, options));
url.pathToFileURL = (path) => pathToFileURL(path.startsWith('/') ? drive + path : path);

// Node itself asks for them, too, and needs the drive.
const likeAsked = (path, found) => (String(path).startsWith('/') ? withoutDrive(found) : found);
const { realpathSync } = fs;
fs.realpathSync = (path, options) => likeAsked(path, realpathSync(path, options));
fs.realpathSync.native = (path, options) => likeAsked(path, realpathSync.native(path, options));
syncBuiltinESMExports();

const replaced = new Map([
  ['path', 'node:path/posix'],
  ['node:path', 'node:path/posix'],
  ['node:wasi', new URL('./wasi.cjs', import.meta.url).href],
]);
registerHooks({
  resolve(specifier, context, next) {
    const found = replaced.get(specifier);
    return found ? { url: found, shortCircuit: true } : next(specifier, context);
  },
});
