import { Hono } from 'hono';
import * as v from 'valibot';
import type { TaskClaimed } from '../../common/protocol/agent.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { readJson } from '../http.ts';
import type { Values } from '../store/values.ts';
import { openClaims } from './claims.ts';

const Claim = v.object({ id: v.string(), nextAt: v.number() });

/** Several pages may be open, and the user should be reminded once. */
export function taskRoutes(values: Pick<Values, 'texts'>) {
  const claim = openClaims(values);
  const routes = new Hono();
  routes.post(ROUTES.claimTask, async (c) =>
    c.json({ ok: true, holdsMs: claim(await readJson(c, Claim, 10_000)) } satisfies TaskClaimed),
  );
  return routes;
}
