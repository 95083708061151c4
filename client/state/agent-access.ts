import { accessLevel, type AgentAccess } from '../../common/agent-access.ts';
import { state } from './app-state.ts';

/** What the persona may do on this computer now. Ask each time: the user may change it while she works. */
export const currentAgentAccess = (): AgentAccess => accessLevel(state.settings.agentAccess);

export const agentAccessDisabled = () => currentAgentAccess() === 'off';

/** With "strict", the user confirms each deletion. */
export const agentAccessAllowsDelete = () => ['strict', 'full'].includes(currentAgentAccess());

export const agentAccessAsksBeforeChange = () => currentAgentAccess() === 'strict';
