/** The page's requests about the user's MCP servers. Only the local server talks to them. */
import type { McpServerConfig } from '../../../../common/mcp.ts';
import type {
  McpCallReply,
  McpCallRequest,
  McpServerState,
  McpStatusReply,
  McpTestReply,
  McpToolsReply,
} from '../../../../common/protocol/mcp.ts';
import { ROUTES } from '../../../../common/protocol/routes.ts';
import { askServer, fetchFromServer, recordIn } from '../../../platform/server/ask.ts';
import { currentAgentAccess } from '../../../state/agent-access.ts';

/**
 * Fetches all tools; never rejects. `known` is the state that the page knows already: the answer comes once there is
 * another.
 */
export async function fetchTools(known = '', signal: AbortSignal | null = null) {
  const query = new URLSearchParams({ access: currentAgentAccess(), known });
  const reply = await askServer<McpToolsReply>(`${ROUTES.mcpTools}?${query}`, { signal }).catch(
    ({ message }: Error): McpToolsReply => ({ ok: false, message }),
  );
  return { message: '', servers: [], ...reply };
}

/** The states of the MCP servers; null when the local server can't tell. */
export async function askForStates(): Promise<McpServerState[] | null> {
  const reply = await askServer<McpStatusReply>(ROUTES.mcpStatus).catch(() => null);
  return reply?.ok ? reply.servers : null;
}

/** Calls a tool. `message` in the reply is what the model reads, whatever came of the call. */
export async function callTool(request: Omit<McpCallRequest, 'access'>, signal: AbortSignal): Promise<McpCallReply> {
  try {
    const json: McpCallRequest = { access: currentAgentAccess(), ...request };
    const response = await fetchFromServer(ROUTES.mcpCall, { json, signal });
    const reply = await recordIn<McpCallReply>(response);
    if (!response.ok) return { ok: false, message: reply?.message || `HTTP ${response.status}` };
    return { ...reply, ok: reply !== null && reply.ok !== false, message: reply?.text || '（没有内容）' };
  } catch (error) {
    return { ok: false, message: `调用 MCP 工具失败：${(error as Error).message}` };
  }
}

/** Tries a connection. Rejects when the local server doesn't answer. */
export const testServer = (server: McpServerConfig, signal: AbortSignal) =>
  askServer<McpTestReply>(ROUTES.mcpTest, { json: { server, access: currentAgentAccess() }, signal });

/** Stops all MCP servers. They start again with the next request for their tools. */
export const stopServers = () => askServer(ROUTES.mcpStop, { json: {} }).catch(() => {});
