/**
 * Stands in for npm: fails with `FAKE_NPM_ERROR`, or installs the lock file's packages for `FAKE_MACHINE`. Each is an empty
 * module, and a Node of its version, which refuses the option `--trace-uncaught`.
 */
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';

const { FAKE_NPM_ERROR, FAKE_MACHINE } = process.env;
appendFileSync('npm.log', `${process.argv.includes('ci') ? 'ci' : 'cache'}\nthrough ${process.env.HTTPS_PROXY}\n`);
if (FAKE_NPM_ERROR) {
  console.error(FAKE_NPM_ERROR);
  process.exit(1);
}
if (process.argv.includes('ci')) {
  rmSync('node_modules', { recursive: true, force: true });
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  // Another start must find half an installation.
  await new Promise((wait) => setTimeout(wait, 200));
  for (const [path, { os, cpu, version }] of Object.entries(packages)) {
    if (!path || (os && `${os}-${cpu}` !== FAKE_MACHINE)) continue;
    mkdirSync(`${path}/bin`, { recursive: true });
    writeFileSync(`${path}/index.js`, '');
    const refusal = '[ "$NODE_OPTIONS" = --trace-uncaught ] && exit 9';
    const script = `#!/bin/sh\n${refusal}\n[ "$1" = --version ] && echo v${version} || exec "${process.execPath}" "$@"\n`;
    writeFileSync(`${path}/bin/node`, script, { mode: 0o755 });
  }
}
