/** What the calls of an MCP server's tools have to do with the web: what may leave with one, and whether it reads there. */
import { isLocalAddress } from '../../../../common/local-address.ts';
import type { McpTool } from '../../../../common/protocol/mcp.ts';
import { addressesAmong, addressesIn, namesFile, textsIn } from '../../addresses.ts';
import type { OperationContext } from '../../operation.ts';
import { askBeforeSending } from '../sending.ts';

/** Whether a tool types into web pages, or runs scripts there. Its arguments need no address to leave. */
const usesBrowser = (tool: string) => /^(?:browser|puppeteer|playwright)_|^(?:type|fill)(?:_|$)/i.test(tool);

/** The names of a tool's arguments; none where it doesn't tell them, or has too many. */
const argumentsOf = ({ inputSchema }: McpTool): string[] =>
  Object.keys((inputSchema as { properties?: object } | undefined)?.properties ?? {});

/** The addresses that a tool is given. It overlooks arguments that it doesn't know. */
function addressesFor(tool: McpTool, args: Record<string, unknown>): string[] {
  const names = argumentsOf(tool);
  const known = Object.entries(args).filter(([name]) => names.length === 0 || names.includes(name));
  return addressesAmong(Object.fromEntries(known));
}

const isOnWeb = (address: string) => /^\s*https?:/i.test(address) && !isLocalAddress(address);

/** Whether a call may open a file, or a page of this computer or its network. */
export const leadsHome = (tool: McpTool, args: Record<string, unknown>) =>
  !addressesFor(tool, args).every(isOnWeb) || textsIn(args).some((text) => /\bfile:\//i.test(text));

export const leadsToWeb = (tool: McpTool, args: Record<string, unknown>) =>
  addressesFor(tool, args).length > 0 && !leadsHome(tool, args);

/** Whether anybody may know what a call brings. With a file beside an address, that may be the file's text. */
export const isPublicCall = (tool: McpTool, args: Record<string, unknown>) =>
  usesBrowser(tool.name) || (argumentsOf(tool).length > 0 && leadsToWeb(tool, args) && !namesFile(args));

/**
 * All that a tool is given beside an address may go there, and what is typed may go anywhere. Other tools only see the
 * addresses within a text.
 */
export async function askBeforeCall(
  context: OperationContext,
  source: string,
  tool: McpTool,
  args: Record<string, unknown>,
) {
  const texts = textsIn(args);
  const addresses = addressesFor(tool, args);
  if (addresses.length > 0 || usesBrowser(tool.name)) {
    const text = texts.filter((each) => !addresses.includes(each)).join('\n');
    await askBeforeSending(context, { addresses, text, place: `「${source}」打开的网页` });
  }
  for (const address of texts.flatMap(addressesIn)) await askBeforeSending(context, { addresses: [address] });
}
