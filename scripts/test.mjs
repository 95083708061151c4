/** Checks formatting, lint rules and types, then runs all tests, or only the test files given as arguments. */
import { findChromium } from './chromium.mjs';
import { build, installDependencies, run } from './setup.mjs';

installDependencies();
build();
const chromium = findChromium();
const files = process.argv.slice(2);
const steps = [
  ['node_modules/oxfmt/bin/oxfmt', '--check'],
  ['node_modules/oxlint/bin/oxlint', '--type-aware'],
  ['node_modules/typescript/bin/tsc', '-p', '.'],
  ['node_modules/typescript/bin/tsc', '-p', 'client'],
  ['node_modules/vitest/vitest.mjs', 'run', ...files],
];
const failed = steps.filter((step) => run(step, { OSTREL_CHROMIUM: chromium ?? '' }) !== 0);
if (!chromium) {
  console.error('\n没有找到 Chromium，也装不上，所以页面测试没有运行。请安装它，或用 OSTREL_CHROMIUM 指出它的位置。\n');
}
process.exit(failed.length > 0 ? 1 : 0);
