import { Hono } from 'hono';
import { ROUTES } from '../../common/protocol/routes.ts';
import { type AppUpdateReply, NO_RELEASE_PAGE } from '../../common/protocol/server.ts';
import type { Config } from '../config.ts';
import { VERSION } from '../version.ts';
import { latestRelease } from './release.ts';

/** Asks nobody unless whoever runs the server has said where releases are published. */
export function updateRoutes({ releaseUrl, edition }: Pick<Config, 'releaseUrl' | 'edition'>) {
  const routes = new Hono();

  routes.get(ROUTES.appUpdate, async (c) => {
    const running = { current: VERSION, edition, viaBypass: false };
    const reply: AppUpdateReply = releaseUrl
      ? { ok: true, release: await latestRelease(releaseUrl), ...running }
      : { ok: false, code: 'NO_RELEASE_PAGE', message: NO_RELEASE_PAGE, ...running };
    return c.json(reply);
  });

  return routes;
}
