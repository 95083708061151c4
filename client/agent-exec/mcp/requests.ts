/** What the page asks the server about the user's MCP servers. The server alone talks to them. */
import type { McpServerConfig } from '../../../common/mcp.ts';
import {
  type McpServerState,
  type McpStatusReply,
  type McpTestReply,
  type McpToolsReply,
  ROUTES,
} from '../../../common/protocol.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { currentAgentAccess } from '../../state/agent-access.ts';

/** `known`: the state that the page has already heard of; an answer comes once there is another. */
export async function askForTools(known: string, signal: AbortSignal): Promise<McpToolsReply> {
  const query = new URLSearchParams({ access: currentAgentAccess(), known });
  try {
    const response = await fetch(`${ROUTES.mcpTools}?${query}`, { cache: 'no-store', signal });
    const reply = parseJson(await response.text());
    if (response.ok && isRecord(reply) && reply.ok !== false) return { ...reply, ok: true };
    return { ok: false, message: reply?.message || `HTTP ${response.status}` };
  } catch (error) {
    return { ok: false, message: (error as Error).message };
  }
}

/** Null when the server can't tell. */
export async function askForStates(): Promise<McpServerState[] | null> {
  const reply: McpStatusReply | null = await fetch(ROUTES.mcpStatus, { cache: 'no-store' })
    .then((response) => (response.ok ? response.json() : null))
    .catch(() => null);
  return Array.isArray(reply?.servers) ? reply.servers : null;
}

/** Rejects when nobody answers. */
export async function testServer(server: Partial<McpServerConfig>): Promise<McpTestReply> {
  const response = await post(ROUTES.mcpTest, { server, access: currentAgentAccess() });
  return parseJson(await response.text()) ?? { ok: false };
}

/** All of them start anew with the next list of tools. */
export const stopServers = () => post(ROUTES.mcpStop, {}).catch(() => {});

const post = (route: string, body: object) =>
  fetch(route, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
