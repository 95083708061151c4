import { setTimeout as wait } from 'node:timers/promises';
import { isatty } from 'node:tty';
import { type RunningServer, startServer } from './app.ts';
import { readConfig } from './config.ts';
import { printThroughParent } from './log/console.ts';

const LONGEST_CLOSE_MS = 10_000;

let starting: Promise<RunningServer> | undefined;

// Ctrl+C reaches this process twice, from the terminal and from `npm start`. It must close only once.
let closing: Promise<void> | undefined;
function end() {
  closing ??= Promise.race([
    starting?.then((server) => server.close()),
    // Whatever hangs, the user can end this and start it anew. A killed server loses nothing that it has saved.
    wait(LONGEST_CLOSE_MS),
  ]).finally(() => process.exit(0));
}
process.on('SIGINT', end);
process.on('SIGTERM', end);
// Who sends the output elsewhere, as `nohup` does, wants the server to outlive its terminal. Windows lets nothing do so.
if (process.platform === 'win32' || isatty(1) || isatty(2)) process.on('SIGHUP', end);
else process.on('SIGHUP', () => {});

// The terminal may be gone, or the disk full to which the output goes.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
if (process.channel && process.argv.includes('--print-through-parent')) {
  printThroughParent();
  process.on('disconnect', end);
  // The way to the parent alone keeps no server running that couldn't start.
  process.channel.unref();
}

try {
  const config = readConfig(process.env);
  for (;;) {
    starting = startServer(config);
    const server = await starting;
    console.log(`
${describe(server).join('\n')}
  数据存放在：${config.dataDir}
  用她的时候，别关这个窗口；想停止，就按 Ctrl+C
  下面会陆续出现运行记录，平时不用看
`);
    await server.damaged;
    // The next `startServer` rescues what can be read.
    await server.close();
  }
} catch (error) {
  console.error(`\n${(error as Error).message}\n`);
  process.exitCode = 1;
}

function describe({ url, networkUrls, hasPassword }: RunningServer): string[] {
  const here = `  在这台电脑的浏览器里打开：${url}`;
  if (!hasPassword) return [here, '  想在平板或手机上用，先到「设置 → 高级设置 → 访问密码」设一个密码'];
  const elsewhere = networkUrls.map((each) => `  在平板或手机的浏览器里打开：${each}`);
  if (!networkUrls[0]?.startsWith('https:')) return [here, ...elsewhere];
  return [here, ...elsewhere, '    首次打开会提示「连接不是私密连接」，点「高级」→「继续前往」即可'];
}
