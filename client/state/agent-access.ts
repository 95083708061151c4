import { accessLevel, type AgentAccess } from '../../common/agent-access.ts';
import { state } from './app-state.ts';

/** What the persona may do on this computer. Ask each time: the user may change it while she works. */
export const currentAgentAccess = (): AgentAccess => accessLevel(state.settings.agentAccess);

export const agentAccessDisabled = () => currentAgentAccess() === 'off';

/** Whether the persona may delete at all. With "strict", the user confirms each deletion. */
export const agentAccessAllowsDelete = () => ['strict', 'full'].includes(currentAgentAccess());

export const agentAccessAsksBeforeChange = () => currentAgentAccess() === 'strict';
