import { type RunningServer, startServer } from './app.ts';
import { readConfig } from './config.ts';

let server: RunningServer | undefined;

// Ctrl+C reaches this process twice, from the terminal and from `npm start`. It must close only once.
let closing: Promise<void> | undefined;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    closing ??= Promise.resolve(server?.close()).finally(() => process.exit(0));
  });
}

try {
  const config = readConfig(process.env);
  for (;;) {
    server = await startServer(config);
    const elsewhere = server.networkUrls.map((url) => `\n  在其它设备上打开：${url}`).join('');
    console.log(`\n  在浏览器里打开：${server.url}${elsewhere}\n  数据存放在：${config.dataDir}\n  按 Ctrl+C 停止\n`);
    await server.damaged;
    // The next `startServer` rescues what can be read.
    await server.close();
  }
} catch (error) {
  console.error(`\n${(error as Error).message}\n`);
  process.exitCode = 1;
}
