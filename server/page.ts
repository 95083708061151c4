import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';

/** The built page and its files. */
export function pageRoutes(pageDir: string) {
  const routes = new Hono();
  routes.use(
    serveStatic({
      root: pageDir,
      onFound: (path, c) => {
        // Built files carry a fingerprint in their name; everything else must be fresh after an update.
        c.header('cache-control', path.includes('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache');
      },
    }),
  );
  return routes;
}
