import { homedir } from 'node:os';
import { Hono } from 'hono';
import { commandRoutes } from './commands/routes.ts';
import { openConsents } from './consents.ts';
import { openKnownFolders } from './files/known-folders.ts';
import { fileRoutes } from './files/routes.ts';
import type { AgentSetting } from './setting.ts';

/** The persona's operations on this computer: files and commands. */
export function agentRoutes(given: Omit<AgentSetting, 'consents' | 'home' | 'knownFolders'>) {
  const home = homedir();
  const setting: AgentSetting = { ...given, consents: openConsents(), home, knownFolders: openKnownFolders(home) };
  return new Hono().route('/', fileRoutes(setting)).route('/', commandRoutes(setting));
}
