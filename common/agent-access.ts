import { asText } from './json.ts';

/** What the persona may do on the computer, from nothing to everything without asking. */
const AGENT_ACCESS_LEVELS = Object.freeze(['off', 'strict', 'auto', 'full'] as const);

export type AgentAccess = (typeof AGENT_ACCESS_LEVELS)[number];

/** The level of this name. A missing or unknown one counts as "strict", which asks before each change. */
const levelNamed = (value: unknown) => AGENT_ACCESS_LEVELS.find((level) => level === asText(value).trim());

export const accessLevel = (value: unknown): AgentAccess => levelNamed(value) ?? 'strict';

/** The level in a settings record of any version: the first ones had a permission instead. */
export const accessIn = ({ agentAccess = 'strict', agentPermission }: Readonly<Record<string, unknown>>): AgentAccess =>
  levelNamed(agentAccess) ?? (agentPermission === 'computer' ? 'full' : 'strict');

export const stricterAccess = (a: AgentAccess, b: AgentAccess): AgentAccess =>
  AGENT_ACCESS_LEVELS.indexOf(a) < AGENT_ACCESS_LEVELS.indexOf(b) ? a : b;
