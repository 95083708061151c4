/** How the tools of MCP servers are named for the model. Stored conversations contain these names. */
import { fnv1a } from '../../../../common/fnv1a.ts';

/** The longest name of a tool. Providers refuse a whole request because of a longer one. */
const LONGEST = 64;

/** An MCP server's id or a tool's name as part of an operation's name. Two Chinese ids may come out the same. */
export const token = (name: string) => name.replace(/\W/g, '_');

const wholeName = (serverId: string, toolName: string) => `mcp__${token(serverId)}__${token(toolName)}`;

export function opName(serverId: string, toolName: string): string {
  const name = wholeName(serverId, toolName);
  return name.length > LONGEST ? opNameApart(serverId, toolName) : name;
}

/** The name of a tool whose plain name is too long, or belongs to another tool. */
export function opNameApart(serverId: string, toolName: string): string {
  const hash = fnv1a(`${serverId}\n${toolName}`).toString(36);
  return `${wholeName(serverId, toolName).slice(0, LONGEST - hash.length - 1)}_${hash}`;
}

/** Splits the name of an MCP tool's operation; null for any other operation. */
export function parseOpName(name: string): { serverToken: string; toolToken: string } | null {
  const [, serverToken, toolToken] = /^mcp__([^]+?)__([^]+)$/.exec(name) ?? [];
  return serverToken && toolToken ? { serverToken, toolToken } : null;
}
