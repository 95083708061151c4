import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** How each package manager installs, and what it calls the packages of a browser. */
const MANAGERS = {
  'apt-get': {
    prepare: 'apt-get update -qq',
    install: 'apt-get install -y --no-install-recommends',
    packages: {
      Chromium: 'chromium',
      Firefox: 'firefox-esr',
      // WebKit needs a screen.
      WebKit: 'webkit2gtk-driver xvfb',
    },
  },
  dnf: { install: 'dnf install -y', packages: { Chromium: 'chromium', Firefox: 'firefox' } },
  pacman: { install: 'pacman -S --noconfirm', packages: { Chromium: 'chromium', Firefox: 'firefox' } },
  apk: { install: 'apk add', packages: { Chromium: 'chromium', Firefox: 'firefox' } },
};

const PROGRAMS = {
  Chromium: () => which('chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'),
  Firefox: () => which('firefox-esr', 'firefox'),
  WebKit: () => which('Xvfb') && which('WebKitWebDriver'),
};

/** The first of these programs that is on the PATH. */
function which(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((file) => existsSync(file));
}

/** What a browser is called, the environment variable that may name its program, and the program, if there is one. */
function findBrowser(name) {
  const variable = `OSTREL_${name.toUpperCase()}`;
  return { name, variable, program: process.env[variable] || PROGRAMS[name]() };
}

/**
 * Finds browsers, and tries to install what is missing with the system's package manager, if that needs no
 * password. The installation begins at once and goes on while the caller is busy.
 */
export async function findBrowsers(...names) {
  const manager = MANAGERS[Object.keys(MANAGERS).find((command) => which(command))];
  const packages = names.filter((name) => !findBrowser(name).program).flatMap((name) => manager?.packages[name] ?? []);
  if (packages.length > 0) {
    console.log('正在安装浏览器（页面测试要用）……');
    // The packages are installed one by one, since an unknown one would keep all others out.
    const script = [manager.prepare, ...packages.map((names) => `${manager.install} ${names}`)].join('\n');
    const [program, ...args] = [...(process.getuid?.() === 0 ? [] : ['sudo', '-n']), 'sh', '-c', script];
    const installation = spawn(program, args, { stdio: ['ignore', 'ignore', 'inherit'] });
    // Without `sudo`, this ends with an error.
    await once(installation, 'close').catch(() => {});
  }
  return names.map(findBrowser);
}
