/** The tools of the user's MCP servers as operations of the persona. */
import type { McpServerTools, McpTool } from '../../../../common/protocol/mcp.ts';
import { pause } from '../../../base/pause.ts';
import { port } from '../../../base/port.ts';
import { saveNow } from '../../../platform/store/index.ts';
import { refusedToolsOf } from '../../../providers/chat/terms.ts';
import { activeChatSettings } from '../../../providers/models/pairs.ts';
import { agentAccessDisabled } from '../../../state/agent-access.ts';
import { state } from '../../../state/app-state.ts';
import { OstrelOps } from '../../ops.ts';
import { chooseTools, MAX_TOOLS } from './choice.ts';
import { opName, opNameApart, parseOpName } from './names.ts';
import { defineTool } from './operation.ts';
import { fetchTools } from './requests.ts';

export interface McpRegistrationResult {
  ok: boolean;
  /** The number of tools that are offered now. */
  count: number;
  message: string;
  servers?: McpServerTools[];
}

/** How long callers wait for the tools at most, even while a server is still starting. */
const ANSWER_MS = 10_000;

let registeredNames: string[] = [];
/** The id of the server of each tool for which there is no room. */
let leftOut: string[] = [];
let lastServers: McpServerTools[] = [];
let hasFailed = false;
let result: McpRegistrationResult;

/** Aborted by the next call of `registerMcpOps`. */
let latest = new AbortController();
let settled: Promise<unknown>;

/** The tools on offer, or the state of a server, have changed. */
export const mcpChanged = port<[]>('[MCP] 面板没有更新:');

/**
 * Asks for all tools, and follows the servers that are still starting. A new call takes over from the one before, and
 * both get the same answer: once no server is starting any more, or after ten seconds.
 */
async function registerMcpOps(): Promise<McpRegistrationResult> {
  latest.abort();
  latest = new AbortController();
  hasFailed = false;
  result = { ok: false, count: registeredNames.length, message: '本机服务没有回答' };
  settled = Promise.race([followServers(latest.signal), pause(ANSWER_MS)]);
  let awaited;
  // Another call may have taken over meanwhile.
  do await (awaited = settled);
  while (awaited !== settled);
  return result;
}

async function followServers(signal: AbortSignal) {
  if (!state.settings.mcpServers.some(({ enabled }) => enabled)) return replaceTools([]);
  // The server goes by the stored list of MCP servers.
  await saveNow();
  let known: string | undefined = '';
  while (known !== undefined && !signal.aborted) {
    const reply = await fetchTools(known, signal);
    if (signal.aborted) return;
    replaceTools(reply.ok ? reply.servers : null, reply.message);
    known = reply.servers.some(({ starting }) => starting) ? reply.state : undefined;
  }
}

/**
 * Replaces all tools at once, so that no turn finds half of them. `servers` is null when the list couldn't be fetched.
 */
function replaceTools(servers: McpServerTools[] | null, message = '') {
  for (const name of registeredNames) OstrelOps.undefine(name);
  hasFailed = !servers;
  lastServers = servers ?? lastServers;
  const running = (servers ?? []).filter(({ ok }) => ok);
  const chosen = chooseTools(running);
  leftOut = running.flatMap(({ id, tools }) => tools.filter((tool) => !chosen.has(tool)).map(() => id));
  registeredNames = running
    .flatMap((server) => server.tools.filter((tool) => chosen.has(tool)).map((tool) => defineTool(server, tool)))
    .filter((name) => name !== null);
  const count = registeredNames.length;
  result = servers ? { ok: true, count, message, servers } : { ok: false, count, message };
  mcpChanged.call();
}

export const renewTools = (serverId: string, tools: McpTool[]) =>
  replaceTools(lastServers.map((server) => (server.id === serverId ? { ...server, tools } : server)));

/** Asks once more if the last question for the tools has failed. */
export function askForMissingTools() {
  if (hasFailed && !agentAccessDisabled()) void registerMcpOps();
}

/**
 * Tells the user how many tools a server has, how many of them the persona can use where all servers together have too
 * many, and which ones the chat model's service doesn't take.
 */
export function describeTools(id: string, count: number): string {
  const unused = leftOut.filter((server) => server === id).length;
  const reason =
    registeredNames.length < MAX_TOOLS ? '工具的说明太长，全带上的话，每句话都会很费钱' : `合计最多 ${MAX_TOOLS} 个`;
  const ofService = refusedToolsOf(activeChatSettings());
  const refused = (lastServers.find((server) => server.id === id)?.tools ?? [])
    .map(({ name }) => name)
    .filter((name) => ofService.has(opName(id, name)) || ofService.has(opNameApart(id, name)));
  return [
    `${count} 个工具`,
    unused > 0 && `，能用 ${count - unused} 个（${reason}）`,
    refused.length > 0 && `，现在的对话模型用不了其中的 ${refused.join('、')}`,
  ]
    .filter(Boolean)
    .join('');
}

export const OstrelMcp = {
  registerMcpOps,
  fetchTools: () => fetchTools(),
  /** The servers in the last answer. */
  getServers: () => lastServers,
  get registered() {
    return [...registeredNames];
  },
  opName,
  parseOpName,
};
