/** What browsers load: the app's page with its files, and the simulated phone. */
import { readFile } from 'node:fs/promises';
import { stripTypeScriptTypes } from 'node:module';
import { join } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { ROOT } from '../scripts/project.mjs';
import type { Faults } from './contract.ts';

const HERE = import.meta.dirname;

export function pages(getFaults: () => Faults) {
  const routes = new Hono();
  routes.get('/', async (c) => {
    const page = await readFile(join(ROOT, 'dist/index.html'), 'utf8');
    const delays = JSON.stringify(getFaults().pluginDelays).replaceAll('<', '\\u003c');
    const bridge = `
<script type="application/json" id="pluginDelays">${delays}</script>
<script type="module" src="/phone/bridge.ts"></script>`;
    return c.html(page.replace('<head>', (head) => head + bridge));
  });
  routes.get('*', serveStatic({ root: join(ROOT, 'dist') }));
  // A few files that lie among those of the page in an app only.
  routes.get('*', serveStatic({ root: join(HERE, 'page') }));

  routes.get('/phone/', async (c) => c.html(await readFile(join(HERE, 'screen/index.html'), 'utf8')));
  const library = (path: string) => path.replace('/phone', '');
  routes.get('/phone/lit-html/*', serveStatic({ root: join(ROOT, 'node_modules'), rewriteRequestPath: library }));
  // Browsers run the sources, without their types.
  routes.get('/phone/:file{[\\w/-]+\\.ts}', async (c) => {
    const code = await readFile(join(HERE, c.req.param('file')), 'utf8').catch(() => null);
    if (code === null) return c.notFound();
    return c.body(stripTypeScriptTypes(code), 200, { 'content-type': 'text/javascript' });
  });
  routes.get('/phone/*', serveStatic({ root: ROOT }));
  return routes;
}
