/** Changes to the user's list of MCP servers. Each names its server by id, since others may have changed the list meanwhile. */
import type { McpServerConfig } from '../../../common/mcp.ts';
import { state } from '../../state/app-state.ts';
import { changeSettings } from '../../settings/save.ts';

export function switchServer(id: string, enabled: boolean) {
  change((servers) => servers.map((server) => (server.id === id ? { ...server, enabled } : server)));
}

export const removeServer = (id: string) => change((servers) => servers.filter((server) => server.id !== id));

/** In the place of the server `replaces`, or else at the end. */
export function putServer(server: McpServerConfig, replaces?: string) {
  change((servers) =>
    servers.some(({ id }) => id === replaces)
      ? servers.map((each) => (each.id === replaces ? server : each))
      : [...servers, server],
  );
}

const change = (edit: (servers: McpServerConfig[]) => McpServerConfig[]) =>
  changeSettings(() => void (state.settings.mcpServers = edit(state.settings.mcpServers)));
