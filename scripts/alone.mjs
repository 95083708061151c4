/** Lets one command at a time change the project's folder. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync, unlinkSync, writeFileSync } from 'node:fs';
import { homedir, uptime } from 'node:os';
import { join } from 'node:path';
import { fail, ROOT } from './project.mjs';

const LOCK = join(ROOT, '.changing');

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
  if (!lock()) {
    console.log('另一个窗口正在安装或更新，等它完成再继续……（没有别的窗口却停在这里，就重启电脑。）');
    while (!lock()) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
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

function lock() {
  if (isLeftOver()) unlock();
  try {
    writeFileSync(LOCK, String(process.pid), { flag: 'wx' });
  } catch (error) {
    // In a folder that can't be written, `work` says so.
    return error.code !== 'EEXIST';
  }
  return true;
}

function unlock() {
  if (existsSync(LOCK)) unlinkSync(LOCK);
}

/** Whether the command that holds the lock was killed. */
function isLeftOver() {
  try {
    const holder = Number(readFileSync(LOCK, 'utf8'));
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
  if (!process.getuid || process.getuid() !== 0) return;
  const cache = process.env.npm_config_cache || join(homedir(), '.npm');
  for (const [folder, model] of [
    [ROOT, ROOT],
    [cache, join(cache, '..')],
  ]) {
    const { uid, gid } = statSync(model);
    if (uid !== 0) spawnSync('chown', ['-R', `${uid}:${gid}`, folder]);
  }
}
