/**
 * Runs npm for `npm.mjs`, which does nothing else until it has ended: shows the user meanwhile that it goes on, and prints
 * what it says of errors.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';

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

// After Ctrl+C, npm still tidies up for some seconds. A new start would get in its way.
let isStopped = false;
process.on('SIGINT', () => (isStopped = true));
npm.on('close', (status, signal) => {
  clearInterval(clock);
  showProgress('');
  if (signal) errors.push(`npm error code ${signal}`);
  process.stdout.write(errors.join('\n'));
  process.exitCode = isStopped ? 130 : status === null ? 1 : status;
});
