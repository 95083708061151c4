import type { AgentReply } from './agent.ts';

/** GET /api/mcp/status: the servers that have been started. The request starts none. */
export interface McpStatusReply {
  ok: true;
  servers: McpServerState[];
}

export interface McpServerState {
  id: string;
  state: 'starting' | 'ready' | 'error';
  /** The number of the server's tools. */
  tools: number;
  /** Why the server didn't start. */
  error: string;
  /** Why a server is still starting, if that takes long. */
  delay?: string;
}

/**
 * GET /api/mcp/tools?access=<level>: connects to all servers that the user has switched on. The answer comes once none is
 * starting any more, after ten seconds at the latest. With `&known=<state>` it comes as soon as `state` is another.
 */
export interface McpToolsReply extends AgentReply {
  servers?: McpServerTools[];
  /** Names the state of all servers. Differs once one has become ready or has failed. */
  state?: string;
}

export interface McpServerTools {
  id: string;
  name: string;
  /** Whether the server is up and has listed its tools. */
  ok: boolean;
  /** Set while the server is neither up nor has failed. */
  starting?: true;
  tools: McpTool[];
}

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: object;
}

/** POST /api/mcp/call. The call ends when the page drops the request. */
export interface McpCallRequest {
  access: string;
  /** The server's id. */
  server: string;
  /** The tool's name, as the server has it. */
  tool: string;
  arguments: Record<string, unknown>;
  /** The mark (`markOf`) of the server's tools that the page knows. */
  known?: number;
  /** The token of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface McpCallReply extends AgentReply {
  text?: string;
  /** All tools that the server has after the call, if the page knows others. */
  tools?: McpTool[];
  /** Nothing was called yet: the user has to agree first. */
  needApproval?: true;
  approvalToken?: string;
}

/** POST /api/mcp/test with a whole configuration as `server`: connects once and keeps nothing. */
export interface McpTestReply extends AgentReply {
  serverInfo?: { name: string };
  /** The names of the server's tools. */
  tools?: string[];
}
