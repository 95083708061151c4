import { serverReached } from '../../../platform/store/index.ts';
import { agentAccessDisabled } from '../../../state/agent-access.ts';
import { state } from '../../../state/app-state.ts';
import { changes } from '../../../state/changes.ts';
import { startMcpPanel } from './panel.ts';
import { OstrelMcp } from './registration.ts';

/** What the server goes by. */
const currentWish = () => JSON.stringify([state.settings.mcpServers, agentAccessDisabled()]);

export function startMcp() {
  startMcpPanel();
  let wish = currentWish();
  // Also when another device has changed it.
  changes.settings.add(() => {
    if (wish === currentWish()) return;
    wish = currentWish();
    void OstrelMcp.registerMcpOps();
  });
  let wasAway = false;
  serverReached.add((isThere) => {
    // It may have been started anew, and then has none of them running.
    if (isThere && wasAway) void OstrelMcp.registerMcpOps();
    wasAway = !isThere;
  });
  void OstrelMcp.registerMcpOps();
}
