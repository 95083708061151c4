import { serverReached } from '../../../platform/store/index.ts';
import { agentAccessDisabled } from '../../../state/agent-access.ts';
import { state } from '../../../state/app-state.ts';
import { changes } from '../../../state/changes.ts';
import { startMcpPanel } from './panel.ts';
import { toolsChanged } from './operation.ts';
import { OstrelMcp, renewTools } from './registration.ts';

/** The settings that decide which MCP servers run. */
const currentWish = () => JSON.stringify([state.settings.mcpServers, agentAccessDisabled()]);

export function startMcp() {
  startMcpPanel();
  let wish = currentWish();
  // Changes on another device count, too.
  changes.settings.add(() => {
    if (wish === currentWish()) return;
    wish = currentWish();
    void OstrelMcp.registerMcpOps();
  });
  toolsChanged.add(renewTools);
  let wasAway = false;
  serverReached.add((isThere) => {
    // The local server may have been restarted, and then runs none of the MCP servers.
    if (isThere && wasAway) void OstrelMcp.registerMcpOps();
    wasAway = !isThere;
  });
  void OstrelMcp.registerMcpOps();
}
