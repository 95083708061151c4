/**
 * Checks formatting, lint rules and types, then runs all tests, or only the test files given as arguments. The tests of the
 * whole program take minutes, so they only begin if all that is quick has passed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { findBrowsers } from './browsers.mjs';
import { installSubstitutes } from './builder.mjs';
import { findNode } from './find-node.mjs';
import { installDependencies } from './install.mjs';
import { ROOT } from './project.mjs';
import { run } from './run.mjs';

const installation = findBrowsers('Chromium', 'Firefox', 'WebKit');
installDependencies();
const powerShell = once(spawn(findNode(), ['scripts/powershell.mjs'], { cwd: ROOT, stdio: 'inherit' }), 'close');

const files = process.argv.slice(2);
const vitest = (...options) => ['node_modules/vitest/vitest.mjs', 'run', ...options];
const quick = [
  ['node_modules/oxfmt/bin/oxfmt', '--check'],
  ['node_modules/oxlint/bin/oxlint', '--type-aware'],
  ['node_modules/typescript/bin/tsc', '-p', '.'],
  ['node_modules/typescript/bin/tsc', '-p', 'client'],
  ...(files.length > 0 ? [] : [vitest('--project=page', '--project=common')]),
];
const failed = quick.filter((step) => run(step) !== 0);
if (failed.length === 0 || files.length > 0) await runTheRest();
// Installations that have begun still end.
if (failed.length > 0) process.exitCode = 1;

async function runTheRest() {
  installSubstitutes();
  const browsers = await installation;
  const [withoutPowerShell] = await powerShell;
  const programs = Object.fromEntries(browsers.map(({ variable, program }) => [variable, program ?? '']));
  process.exitCode = run(files.length > 0 ? vitest(...files) : vitest('--project=node'), programs);
  for (const { name, variable, program } of browsers) {
    if (program) continue;
    console.error(
      `\n没有找到 ${name}，也装不上，所以没有在里面运行页面测试。请安装它，或用 ${variable} 指出它的位置。`,
    );
  }
  if (withoutPowerShell) {
    console.error('\n没有找到 PowerShell，也装不上，所以没有试 Windows 上的命令。请安装 PowerShell 7 或 .NET 10。');
  }
}
