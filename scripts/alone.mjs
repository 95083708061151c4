/** Whatever changes the project's folder goes through here: one command at a time, and for the folder's owner. */
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, statSync, unlinkSync, writeFileSync } from 'node:fs';
import { homedir, uptime } from 'node:os';
import { join } from 'node:path';
import { explain } from './npm-failures.mjs';
import { fail, ROOT } from './project.mjs';

const LOCK = join(ROOT, '.changing');

/** What commands make in that folder. */
const MADE = ['node_modules', 'dist', 'dist-server'].map((name) => join(ROOT, name));

let isAlone = false;

/**
 * Runs `work`, which installs or builds something in the project's folder, once no other command does that. The other one may
 * have done the same meanwhile, so `work` first looks whether there is anything left to do.
 */
export function alone(work) {
  if (isAlone) return work();
  // Vite would take such a path for two things.
  if (/[#?]/.test(ROOT)) {
    fail(`文件夹的名字里不能有「#」和「?」：${ROOT}\n请改掉它们，再到改好的文件夹里运行 npm start。`);
  }
  MADE.filter(existsSync).forEach(checkWritable);
  if (!lock()) {
    console.log('另一个窗口正在安装或更新，等它完成再继续……（没有别的窗口却停在这里，就重启电脑。）');
    while (!lock()) pause(300);
  }
  isAlone = true;
  const end = () => {
    isAlone = false;
    giveBack();
    unlock();
  };
  // `work` may also exit.
  process.on('exit', end);
  const result = work();
  process.off('exit', end);
  end();
  return result;
}

/** Ends the command if this user can't write to the folder, which happens after a start with `sudo`. */
function checkWritable(folder) {
  try {
    accessSync(folder, constants.W_OK);
  } catch (error) {
    fail(explain(error.code, error.message));
  }
}

function lock() {
  if (isLeftOver()) unlock();
  try {
    writeFileSync(LOCK, String(process.pid), { flag: 'wx' });
  } catch (error) {
    // In a folder that can't be written, `work` says so.
    return error.code !== 'EEXIST';
  }
  // Another command may have found the same lock left over, and have removed this one in its place.
  pause(100);
  return readLock() === String(process.pid);
}

const pause = (milliseconds) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);

function readLock() {
  try {
    return readFileSync(LOCK, 'utf8');
  } catch {
    return '';
  }
}

function unlock() {
  try {
    unlinkSync(LOCK);
  } catch {
    // Another command that has waited for it was faster.
  }
}

/** Whether the command that holds the lock was killed. */
function isLeftOver() {
  try {
    const holder = Number(readLock());
    // After a restart, another program may have its number.
    if (holder === process.pid || statSync(LOCK).mtimeMs < Date.now() - uptime() * 1000) return true;
    process.kill(holder, 0);
  } catch (error) {
    return error.code === 'ESRCH';
  }
  return false;
}

/** What `sudo npm start` leaves behind would otherwise be closed to the next start without `sudo`. */
function giveBack() {
  const { uid, gid } = statSync(ROOT);
  if (uid === 0 || !process.getuid || process.getuid() !== 0) return;
  const giveTo = (folder) => spawnSync('chown', ['-R', `${uid}:${gid}`, folder]);
  giveTo(ROOT);
  // On a Mac, `sudo` uses the same cache as the user.
  const cache = process.env.npm_config_cache || join(homedir(), '.npm');
  if (existsSync(cache) && statSync(join(cache, '..')).uid === uid) giveTo(cache);
}
