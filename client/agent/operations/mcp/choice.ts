/** Which tools of MCP servers the persona is offered. All of them go out with every request, whatever the user writes. */
import type { McpServerTools, McpTool } from '../../../../common/protocol/mcp.ts';
import { MAX_DESC } from './operation.ts';

/** The most tools. Some providers refuse any request with more than 128, our own included. */
export const MAX_TOOLS = 100;
/** The most characters of all tools together, which is enough for as many of ordinary length. */
const MAX_LENGTH = 100_000;

/** The characters that a tool adds to a request. The prompt's list of operations repeats its description. */
const lengthOf = ({ description = '', inputSchema = {} }: McpTool) =>
  2 * Math.min(description.length, MAX_DESC) + JSON.stringify(inputSchema).length;

/**
 * Chooses as many tools as there is room for. The next one is always of the server that has taken the least room so far:
 * so one with hundreds, or with endless ones, leaves the others theirs.
 */
export function chooseTools(servers: readonly McpServerTools[]): Set<McpTool> {
  const chosen = new Set<McpTool>();
  const shares = servers.map(({ tools }) => ({ rest: tools.values(), room: 0 }));
  let total = 0;
  while (shares.length > 0 && chosen.size < MAX_TOOLS) {
    const share = shares.reduce((least, each) => (each.room < least.room ? each : least));
    const { value: tool, done } = share.rest.next();
    if (done) {
      shares.splice(shares.indexOf(share), 1);
      continue;
    }
    const length = lengthOf(tool);
    if (total + length > MAX_LENGTH) continue;
    chosen.add(tool);
    total += length;
    share.room += 1 / MAX_TOOLS + length / MAX_LENGTH;
  }
  return chosen;
}
