/**
 * A stand-in of the phone's shell, for trying and testing the phone edition on a computer. It serves the app's page, does what
 * the shell's plug-ins do, and starts the server that runs inside the app.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { serve } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { guard } from '../server/access/guard.ts';
import type { Reply } from './call.ts';
import type { Faults } from './contract.ts';
import { pages } from './pages.ts';
import { phoneFiles } from './plugins/files.ts';
import { requests } from './plugins/requests.ts';
import { phoneSecrets } from './plugins/secrets.ts';
import { embeddedServer } from './plugins/server.ts';

const port = Number(process.env.OSTREL_PORT || 3998);
const dataDir = resolve(process.env.OSTREL_DATA_DIR || join(homedir(), '.ostrel-phone'));
mkdirSync(dataDir, { recursive: true });
// For browsers, this is another site than the server's 127.0.0.1, as in an app.
const origin = `http://localhost:${port}`;

let faults: Faults = { serverDelay: 0, pluginDelays: {}, calls: {} };
const getFaults = () => faults;
const files = phoneFiles(dataDir);
const secrets = phoneSecrets(join(dataDir, 'secrets.json'));
const places = { app: join(dataDir, 'DATA'), workspace: join(dataDir, 'workspace'), origin };
const server = embeddedServer(places, () => faults.serverDelay);

const plugins: Record<string, Record<string, (record: any) => unknown>> = {
  ByokHttp: { ...requests },
  ByokSecrets: { ...secrets.plugin },
  OstrelNode: { ...server.plugin },
  OstrelFiles: { ...files.plugin },
  Simulation: {
    getFaults,
    setFaults: (changes: Partial<Faults>) => void (faults = { ...faults, ...changes }),
    killServer: server.kill,
    loseSecrets: secrets.lose,
  },
};

/** Their methods run in the browser, which only asks here whether a call goes wrong. */
const IN_BROWSER = ['OstrelDevice', 'OstrelExport'];

async function answer(plugin: string, method: string, record: unknown): Promise<Reply> {
  const fault = faults.calls[`${plugin}.${method}`];
  if (fault === 'hangs') return { hangs: true };
  if (fault === 'fails') return { error: { message: '模拟的故障' } };
  if (IN_BROWSER.includes(plugin)) return {};
  try {
    return { value: await plugins[plugin]![method]!(record) };
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    return { error: { message, code } };
  }
}

const app = new Hono();
// Any website could otherwise use the user's disk.
app.use(guard({ hasPassword: () => false, admits: () => false }));
app.use(async (c, next) => {
  await next();
  // The app's own files change under their names.
  c.header('cache-control', c.req.path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-store');
  c.header('cross-origin-resource-policy', 'same-origin');
});
app.post('/_shell/:plugin/:method', async (c) => {
  const { plugin, method } = c.req.param();
  return c.json(await answer(plugin, method, await c.req.json()));
});
app.get('/_files/:directory/:path{.+}', async (c, next) => {
  const place = await files.locate(c.req.param()).catch(() => null);
  return place === null ? c.notFound() : serveStatic({ path: place })(c, next);
});
app.all('/api/*', (c) => c.json({ ok: false, code: 'NOT_FOUND', message: '手机应用的页面没有服务。' }, 404));
app.route('/', pages(getFaults));

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => process.exit());
serve({ fetch: app.fetch, port, hostname: '127.0.0.1' }, () => {
  console.log(`\n  在浏览器里打开模拟手机：${origin}/phone/\n  数据存放在：${dataDir}\n  按 Ctrl+C 停止\n`);
}).on('error', (error) => {
  console.error(`\n端口 ${port} 打不开（${error.message}）。可以用 OSTREL_PORT 换一个。\n`);
  process.exit(1);
});
