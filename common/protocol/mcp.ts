import type { AgentReply } from './agent.ts';

/** GET /api/mcp/status: the servers that have been started. It starts none. */
export interface McpStatusReply {
  ok: true;
  servers: McpServerState[];
}

export interface McpServerState {
  id: string;
  state: 'starting' | 'ready' | 'error';
  /** How many tools it has. */
  tools: number;
  /** Why it didn't start. */
  error: string;
}

/**
 * GET /api/mcp/tools?access=<level>: connects to all servers that the user has switched on. The answer comes once none is
 * starting any more, after ten seconds at the latest. With `&known=<state>` it comes as soon as `state` is another.
 */
export interface McpToolsReply extends AgentReply {
  servers?: McpServerTools[];
  /** Differs once a server has become ready or has failed. */
  state?: string;
}

export interface McpServerTools {
  id: string;
  name: string;
  /** It is up and has listed its tools. */
  ok: boolean;
  /** Neither up nor failed yet. */
  starting?: true;
  tools: McpTool[];
}

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: object;
}

/** POST /api/mcp/call. It ends when the page drops the request. */
export interface McpCallRequest {
  access: string;
  /** The server's id. */
  server: string;
  /** As the server names it. */
  tool: string;
  arguments: Record<string, unknown>;
  /** Of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface McpCallReply extends AgentReply {
  text?: string;
  /** Nothing was called yet: the user has to agree first. */
  needApproval?: true;
  approvalToken?: string;
}

/** POST /api/mcp/test with a whole configuration as `server`: connects once and keeps nothing. */
export interface McpTestReply extends AgentReply {
  serverInfo?: { name: string };
  /** Their names. */
  tools?: string[];
}
