import { Hono } from 'hono';
import * as v from 'valibot';
import { parseJson } from '../../common/json.ts';
import type { TaskClaim, TaskClaimed } from '../../common/protocol/agent.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { TASK_STORE_KEY } from '../../common/protocol/store-keys.ts';
import { readJson } from '../http.ts';
import type { Values } from '../store/values.ts';

const Claim = v.object({
  // A page of an older version may still be open after an update. It doesn't say who it is.
  page: v.optional(v.string(), () => crypto.randomUUID()),
  id: v.string(),
  nextAt: v.number(),
});

/** Lets only one of several open pages remind the user of a task. */
export function taskRoutes(values: Pick<Values, 'texts'>) {
  const claim = openClaims(values);
  const routes = new Hono();
  routes.post(ROUTES.claimTask, async (c) =>
    c.json({ ok: true, holdsMs: claim(await readJson(c, Claim, 10_000)) } satisfies TaskClaimed),
  );
  return routes;
}

/** How long a page may take for a reminder. If the page dies over it, another one may begin after this time. */
const HOLDS_MS = 3 * 60_000;

/**
 * Decides which page reminds the user of a due task. Returns for how long the claim holds: 0 when another page has it,
 * or when the task has been done or cancelled, which the asking page may not have heard.
 */
export function openClaims(values: Pick<Values, 'texts'>, now = Date.now) {
  const claims = new Map<string, { page: string; until: number }>();

  function isPlanned({ id, nextAt }: Omit<TaskClaim, 'page'>): boolean {
    const tasks: unknown = parseJson(values.texts([TASK_STORE_KEY])[TASK_STORE_KEY] ?? '');
    return Array.isArray(tasks) && tasks.some((task) => task?.id === id && task.nextAt === nextAt);
  }

  return ({ page, id, nextAt }: TaskClaim): number => {
    for (const [claim, { until }] of claims) if (until <= now()) claims.delete(claim);
    const claim = JSON.stringify([id, nextAt]);
    const holder = claims.get(claim)?.page ?? page;
    if (holder !== page || !isPlanned({ id, nextAt })) return 0;
    claims.set(claim, { page, until: now() + HOLDS_MS });
    return HOLDS_MS;
  };
}
