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
const FIRST_LOAD = `<${ROUTES.store}?parts=0>; rel=preload; as=fetch; crossorigin`;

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
