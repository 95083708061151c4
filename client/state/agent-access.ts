import { state } from './app-state.ts';

/** What the persona may do on this computer, from nothing to everything without asking. */
export const AGENT_ACCESS_LEVELS = Object.freeze(['off', 'strict', 'auto', 'full'] as const);

export type AgentAccess = (typeof AGENT_ACCESS_LEVELS)[number];

/** Falls back to "strict", which asks before each change. */
export function currentAgentAccess(): AgentAccess {
  const stored = state.settings.agentAccess.trim();
  return AGENT_ACCESS_LEVELS.find((level) => level === stored) ?? 'strict';
}

export function agentAccessDisabled(): boolean {
  return currentAgentAccess() === 'off';
}
