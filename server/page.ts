/** Serves the built page and its files. */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { buildIn } from '../common/page-build.ts';
import { ROUTES } from '../common/protocol/routes.ts';

/**
 * Has the browser ask for the user's data while it still loads the page's scripts. The page itself doesn't say so: in the
 * phone app it comes from elsewhere, where nobody would answer.
 */
const FIRST_LOAD = `<${ROUTES.store}?parts=0&pictures=apart>; rel=preload; as=fetch; crossorigin`;

/** What a browser shows while an update replaces the page, or once its folder was moved. */
const MISSING = `<!doctype html>
<html lang="zh-CN">
<meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="light dark">
<title>欧丝翠</title>
<body style="max-width: 30em; margin: 20vh auto; padding: 0 1em; font: 1rem/1.8 sans-serif">
<p>页面的文件不在了。程序如果正在更新，过几秒页面会自己打开。
<p>移动过它的文件夹，就关掉正在运行她的终端窗口，到新的位置再运行一次 npm start。
`;

export function pageRoutes(pageDir: string) {
  const routes = new Hono();
  routes.use(
    serveStatic({
      root: pageDir,
      onFound: (_, c) => {
        if (c.req.path === '/') c.header('link', FIRST_LOAD);
        c.header('cache-control', keptFor(c.req.path));
      },
    }),
  );
  routes.get('/', (c) => c.html(MISSING, 503, { refresh: '3' }));
  return routes;
}

/** How long browsers may show a file without asking for it again. */
function keptFor(path: string): string {
  // Built files carry a fingerprint in their name.
  if (path.startsWith('/assets/')) return 'public, max-age=31536000, immutable';
  // The persona keeps her face while the server is out of reach.
  if (path.startsWith('/icons/')) return 'public, max-age=86400';
  // Everything else must be fresh after an update.
  return 'no-cache';
}

/**
 * Gives a function that names the page's build, as `vite.config.ts` has written it into the page: an update may replace the
 * page while the server runs. Empty while the page is being built.
 */
export function buildOf(pageDir: string): () => string {
  const file = join(pageDir, 'index.html');
  let known = { changedAt: 0, build: '' };
  return () => {
    try {
      const changedAt = statSync(file).mtimeMs;
      if (changedAt !== known.changedAt) known = { changedAt, build: buildIn(readFileSync(file, 'utf8')) };
      return known.build;
    } catch {
      return '';
    }
  };
}
