import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
const MANAGERS = [
  ['apt-get', 'install', '-y', '--no-install-recommends', 'chromium'],
  ['dnf', 'install', '-y', 'chromium'],
  ['pacman', '-S', '--noconfirm', 'chromium'],
  ['apk', 'add', 'chromium'],
];

/** The first of these programs that is on the PATH. */
function which(names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((file) => existsSync(file));
}

/**
 * Chromium from OSTREL_CHROMIUM or the PATH. Otherwise installs it with the system's package manager,
 * if that needs no password. Undefined when all of this fails.
 */
export function findChromium() {
  const found = process.env.OSTREL_CHROMIUM || which(NAMES);
  if (found) return found;
  const manager = MANAGERS.find(([command]) => which([command]));
  if (!manager) return undefined;
  console.log('正在安装 Chromium（页面测试要用）……');
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const execute = ([command, ...args]) => spawnSync(command, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  if (manager[0] === 'apt-get') execute([...asRoot, 'apt-get', 'update', '-qq']);
  execute([...asRoot, ...manager]);
  return which(NAMES);
}
