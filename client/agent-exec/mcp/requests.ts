/** What the page asks the server about the user's MCP servers. The server alone talks to them. */
import type { McpServerConfig } from '../../../common/mcp.ts';
import {
  type McpCallReply,
  type McpCallRequest,
  type McpServerState,
  type McpServerTools,
  type McpStatusReply,
  type McpTestReply,
  ROUTES,
} from '../../../common/protocol.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { currentAgentAccess } from '../../state/agent-access.ts';

interface ToolsAnswer {
  ok: boolean;
  message: string;
  servers: McpServerTools[];
  state?: string;
}

/** Never rejects. `known`: the state that the page has already heard of; an answer comes once there is another. */
export async function fetchTools(known = '', signal?: AbortSignal): Promise<ToolsAnswer> {
  const query = new URLSearchParams({ access: currentAgentAccess(), known });
  try {
    const response = await fetch(`${ROUTES.mcpTools}?${query}`, { cache: 'no-store', signal });
    const reply = parseJson(await response.text());
    if (response.ok && Array.isArray(reply?.servers) && reply.ok !== false) return { ...reply, ok: true, message: '' };
    return { ok: false, message: reply?.message || `HTTP ${response.status}`, servers: [] };
  } catch (error) {
    return { ok: false, message: (error as Error).message, servers: [] };
  }
}

/** Null when the server can't tell. */
export async function askForStates(): Promise<McpServerState[] | null> {
  const reply: McpStatusReply | null = await fetch(ROUTES.mcpStatus, { cache: 'no-store' })
    .then((response) => (response.ok ? response.json() : null))
    .catch(() => null);
  return Array.isArray(reply?.servers) ? reply.servers : null;
}

/** `message` is what the model reads, whatever came of the call. */
export async function callTool(request: Omit<McpCallRequest, 'access'>, signal: AbortSignal): Promise<McpCallReply> {
  try {
    const response = await post(ROUTES.mcpCall, { access: currentAgentAccess(), ...request }, signal);
    const reply = parseJson(await response.text());
    if (!response.ok) return { ok: false, message: reply?.message || `HTTP ${response.status}` };
    return { ...reply, ok: isRecord(reply) && reply.ok !== false, message: reply?.text || '（没有内容）' };
  } catch (error) {
    return { ok: false, message: `调用 MCP 工具失败：${(error as Error).message}` };
  }
}

/** Rejects when nobody answers. */
export async function testServer(server: McpServerConfig, signal: AbortSignal): Promise<McpTestReply> {
  const response = await post(ROUTES.mcpTest, { server, access: currentAgentAccess() }, signal);
  return parseJson(await response.text()) ?? { ok: false };
}

/** All of them start anew with the next list of tools. */
export const stopServers = () => post(ROUTES.mcpStop, {}).catch(() => {});

const post = (route: string, body: object, signal?: AbortSignal) =>
  fetch(route, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  });
