/**
 * Changes to the user's list of MCP servers. Servers are named by id, since another device may have changed the list
 * meanwhile.
 */
import { type McpServerConfig, mcpServersOf } from '../../../../common/mcp.ts';
import { changeSettings } from '../../../settings/save.ts';
import { state } from '../../../state/app-state.ts';

export function switchServer(id: string, enabled: boolean) {
  changeServers((servers) => servers.map((server) => (server.id === id ? { ...server, enabled } : server)));
}

export const removeServer = (id: string) => changeServers((servers) => servers.filter((server) => server.id !== id));

/**
 * Puts a server into the list: in the place of the server with the id `replaces`, whose switch it keeps, or else at the
 * end.
 */
export function putServer(server: McpServerConfig, replaces?: string) {
  changeServers((servers) =>
    servers.some(({ id }) => id === replaces)
      ? servers.map((each) => (each.id === replaces ? { ...server, enabled: each.enabled } : each))
      : [...servers, { ...server, enabled: true }],
  );
}

/** Adds servers and returns their ids. An id that is in use gets a number. */
export function addServers(added: McpServerConfig[]): string[] {
  changeServers((servers) => [...servers, ...added]);
  return state.settings.mcpServers.slice(-added.length).map(({ id }) => id);
}

/** Changes the list and brings it at once into the form in which the server and the next start of the page read it. */
const changeServers = (edit: (servers: McpServerConfig[]) => McpServerConfig[]) =>
  changeSettings(() => void (state.settings.mcpServers = mcpServersOf(edit(state.settings.mcpServers))));
