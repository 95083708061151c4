/** The tools of the user's MCP servers as operations of the persona. */
import type { McpServerTools } from '../../../common/protocol.ts';
import { port } from '../../base/port.ts';
import { saveNow } from '../../platform/store/index.ts';
import { OstrelOps } from '../../agent/ops.ts';
import { opName, parseOpName } from './names.ts';
import { defineTool } from './operation.ts';
import { askForTools } from './requests.ts';

export interface McpRegistrationResult {
  ok: boolean;
  /** How many tools there are now. */
  count: number;
  message: string;
  servers?: McpServerTools[];
}

/** Whoever waits for the tools is answered by then, also while a server is still starting. */
const ANSWER_MS = 10_000;

let registeredNames: string[] = [];
let lastServers: McpServerTools[] = [];
let latest = new AbortController();

/** The tools on offer, or the state of a server, have changed. */
export const mcpChanged = port<[]>('[MCP] 面板没有更新:');

/**
 * Asks for all tools anew, and follows the servers that are still starting. Each call takes the place of the one before.
 * Completes once none is starting any more, or after ten seconds.
 */
async function registerMcpOps(): Promise<McpRegistrationResult> {
  latest.abort();
  latest = new AbortController();
  const { signal } = latest;
  let result: McpRegistrationResult = { ok: true, count: registeredNames.length, message: '', servers: lastServers };

  async function follow() {
    // The server goes by the stored list.
    await saveNow();
    for (let known = ''; !signal.aborted;) {
      const reply = await askForTools(known, signal);
      if (signal.aborted) return;
      result = register(reply.ok ? (reply.servers ?? []) : null, reply.message);
      mcpChanged.call();
      if (!reply.servers?.some(({ starting }) => starting)) return;
      known = reply.state ?? '';
    }
  }
  await Promise.race([follow(), new Promise((late) => setTimeout(late, ANSWER_MS))]);
  return result;
}

/** At once, so that no turn finds half of the tools. Null: the list couldn't be had. */
function register(servers: McpServerTools[] | null, message = ''): McpRegistrationResult {
  for (const name of registeredNames) OstrelOps.undefine(name);
  registeredNames = [];
  if (!servers) return { ok: false, count: 0, message };
  lastServers = servers;
  for (const server of servers)
    if (server.ok) for (const tool of server.tools) registeredNames.push(...defineTool(server, tool));
  return { ok: true, count: registeredNames.length, message: '', servers };
}

export const OstrelMcp = {
  registerMcpOps,
  /** Of the last list that the server has sent. */
  getServers: () => lastServers,
  get registered() {
    return [...registeredNames];
  },
  opName,
  parseOpName,
};
