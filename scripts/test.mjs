/** Checks formatting, lint rules and types, then runs all tests, or only the test files given as arguments. */
import { findBrowsers } from './browsers.mjs';
import { installDependencies } from './install.mjs';
import { build, run } from './setup.mjs';

const installation = findBrowsers('Chromium', 'Firefox', 'WebKit');
installDependencies();
build();
const browsers = await installation;
const files = process.argv.slice(2);
const steps = [
  ['node_modules/oxfmt/bin/oxfmt', '--check'],
  ['node_modules/oxlint/bin/oxlint', '--type-aware'],
  ['node_modules/typescript/bin/tsc', '-p', '.'],
  ['node_modules/typescript/bin/tsc', '-p', 'client'],
  ['node_modules/vitest/vitest.mjs', 'run', ...files],
];
const programs = Object.fromEntries(browsers.map(({ variable, program }) => [variable, program ?? '']));
const failed = steps.filter((step) => run(step, programs) !== 0);
for (const { name, variable, program } of browsers) {
  if (program) continue;
  console.error(`\n没有找到 ${name}，也装不上，所以没有在里面运行页面测试。请安装它，或用 ${variable} 指出它的位置。`);
}
process.exit(failed.length > 0 ? 1 : 0);
