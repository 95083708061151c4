/*
 * Joins the routes for files and those for commands in one Hono app, where both go by the same
 * setting and share one consents object.
 */
import { Hono } from 'hono';
import { commandRoutes } from './commands/routes.ts';
import { openConsents } from './consents.ts';
import { fileRoutes } from './files/routes.ts';
import type { AgentSetting } from './setting.ts';

/** The persona's operations on this computer: files and commands. */
export function agentRoutes(given: Omit<AgentSetting, 'consents'>) {
  const setting: AgentSetting = { ...given, consents: openConsents() };
  return new Hono().route('/', fileRoutes(setting)).route('/', commandRoutes(setting));
}
