/** What the page asks the server about the user's MCP servers. The server alone talks to them. */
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

/** Asks for all tools; never rejects. `known`: the state that the page has already heard of; an answer comes once there is another. */
export async function fetchTools(known = '', signal: AbortSignal | null = null) {
  const query = new URLSearchParams({ access: currentAgentAccess(), known });
  const reply = await askServer<McpToolsReply>(`${ROUTES.mcpTools}?${query}`, { signal }).catch(
    ({ message }: Error): McpToolsReply => ({ ok: false, message }),
  );
  return { message: '', servers: [], ...reply };
}

/** How the servers are doing; null when our server can't tell. */
export async function askForStates(): Promise<McpServerState[] | null> {
  const reply = await askServer<McpStatusReply>(ROUTES.mcpStatus).catch(() => null);
  return reply?.ok ? reply.servers : null;
}

/** `message` is what the model reads, whatever came of the call. */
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

/** Tries a connection. Rejects when our server doesn't answer. */
export const testServer = (server: McpServerConfig, signal: AbortSignal) =>
  askServer<McpTestReply>(ROUTES.mcpTest, { json: { server, access: currentAgentAccess() }, signal });

/** Ends all MCP servers. They start anew with the next list of tools. */
export const stopServers = () => askServer(ROUTES.mcpStop, { json: {} }).catch(() => {});
