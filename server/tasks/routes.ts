import { Hono } from 'hono';
import * as v from 'valibot';
import { parseJson } from '../../common/json.ts';
import type { TaskClaim, TaskClaimed } from '../../common/protocol/agent.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { TASK_STORE_KEY } from '../../common/protocol/store-keys.ts';
import { tasksIn } from '../../common/tasks.ts';
import { Claims } from '../claims.ts';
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

/** How long a page may take for a reminder. */
const HOLDS_MS = 3 * 60_000;

/**
 * Decides which page reminds the user of a task. Returns for how long the claim holds: 0 when another page has it, when
 * the task has been done or cancelled, which the asking page may not have heard, or when it isn't due. Only this clock
 * counts: a device whose own is hours ahead would use up the reminder of all others.
 */
export function openClaims(values: Pick<Values, 'texts'>, now = Date.now) {
  const claims = new Claims(HOLDS_MS, now);
  const isPlanned = ({ id, nextAt }: Omit<TaskClaim, 'page'>) =>
    tasksIn(parseJson(values.texts([TASK_STORE_KEY])[TASK_STORE_KEY] ?? '')).some(
      (task) => task.id === id && task.nextAt === nextAt,
    );
  return ({ page, id, nextAt }: TaskClaim): number =>
    nextAt <= now() && isPlanned({ id, nextAt }) ? claims.take(page, id, nextAt) : 0;
}
