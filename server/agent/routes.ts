import { Hono } from 'hono';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import { openConsents, type Consents } from './consents.ts';

/** What every operation of the persona on this computer goes by. */
export interface AgentSetting {
  /** Hold the access level that the user has set. */
  values: Pick<Values, 'part'>;
  consents: Consents;
  log: Log;
  /** Out of the persona's reach. */
  dataDir: string;
  /** The program itself: readable, but not to be changed. */
  programDir: string;
  /** Where she works when no folder is named. */
  workspace: string;
}

/** The persona's operations on this computer: files and commands. */
export function agentRoutes(setting: Omit<AgentSetting, 'consents'>) {
  const whole: AgentSetting = { ...setting, consents: openConsents() };
  const routes = new Hono();
  void whole;
  return routes;
}
