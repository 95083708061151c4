/*
 * Installs dependencies, builds, then runs bench/main.ts with Chromium's path in its environment;
 * the browser search starts first, so its installation overlaps that work.
 */
import { findBrowsers } from './browsers.mjs';
import { installDependencies } from './install.mjs';
import { fail } from './project.mjs';
import { run } from './run.mjs';
import { build } from './setup.mjs';

const search = findBrowsers('Chromium');
installDependencies();
build();
const [{ program }] = await search;
if (!program) fail('没有找到 Chromium。请安装它，或用 OSTREL_CHROMIUM 指出它的位置。');
process.exit(run(['bench/main.ts', ...process.argv.slice(2)], { OSTREL_CHROMIUM: program }));
