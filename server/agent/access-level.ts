import type { Context } from 'hono';
import { accessLevel, stricterAccess, type AgentAccess } from '../../common/agent-access.ts';
import { parseJson } from '../../common/json.ts';
import { sessionsOf } from '../access/guard.ts';
import { Refused } from '../http.ts';
import type { Values } from '../store/values.ts';

export const STORED_LEVEL = 'ostrel_open_settings/agentAccess';

/** The access level that the user has set. */
export const storedAccess = (values: Pick<Values, 'part'>): AgentAccess =>
  accessLevel(parseJson(values.part(STORED_LEVEL) ?? ''));

/**
 * The access level that holds for one step: the page's or the stored one, whichever is stricter, so that a page that
 * missed the user's change can't act on the old level. Throws when the user has switched all operations off.
 */
export function activeAccessFor(claimed: unknown, values: Pick<Values, 'part'>): Exclude<AgentAccess, 'off'> {
  const level = stricterAccess(accessLevel(claimed), storedAccess(values));
  if (level !== 'off') return level;
  throw new Refused(
    403,
    'ACCESS_OFF',
    'AI 权限是「关闭」，不能碰这台电脑。要用的话，在「设置 → 能力 → AI 权限」里换一档。',
  );
}

/** The login to which a consent belongs. Without an access password, all pages on this computer share one. */
export const loginOf = (c: Context): string => sessionsOf(c).join();
