/**
 * Runs npm for `npm.mjs`, which does nothing else until it has ended: shows the user meanwhile that it goes on, and prints
 * what it says of errors.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { isParentThere } from './parent.mjs';

const npm = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(2)], {
  stdio: ['ignore', 'ignore', 'pipe'],
});

let downloads = 0;
const errors = [];
createInterface({ input: npm.stderr }).on('line', (line) => {
  if (/^npm http .*\.tgz/.test(line)) downloads++;
  if (!/^npm (http|warn|notice)/i.test(line)) errors.push(line);
});

const started = Date.now();
const showProgress = (text) => process.stderr.isTTY && process.stderr.write(`\r\x1b[K${text}`);
const clock = setInterval(() => {
  const seconds = Math.round((Date.now() - started) / 1000);
  showProgress(`  已经 ${seconds} 秒${downloads > 0 ? `，下载了 ${downloads} 个文件` : ''}`);
}, 1000);

// Whoever kills the start leaves npm running, which would get in the way of the next one.
setInterval(() => {
  if (isParentThere()) return;
  npm.kill('SIGKILL');
  process.exit(1);
}, 100).unref();

// After Ctrl+C, npm would first download all the rest. Whatever it leaves half done, the next installation removes.
let isStopped = false;
process.on('SIGINT', () => {
  isStopped = true;
  npm.kill('SIGKILL');
});
npm.on('close', (status, signal) => {
  clearInterval(clock);
  showProgress('');
  if (signal) errors.push(`npm error code ${signal}`);
  process.stdout.write(errors.join('\n'));
  process.exitCode = isStopped ? 130 : status === null ? 1 : status;
});
