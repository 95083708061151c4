/** How the tools of MCP servers are named for the model. */
import { fnv1a } from '../../../common/fnv1a.ts';

/** Providers refuse a whole request because of one longer name. */
const LONGEST = 64;

const token = (name: string) => name.replace(/\W/g, '_');

export function opName(serverId: string, toolName: string): string {
  const name = `mcp__${token(serverId)}__${token(toolName)}`;
  return name.length > LONGEST ? apart(name, serverId, toolName) : name;
}

/** For a name that another tool has already: two Chinese ids may come out the same. */
export const opNameApart = (serverId: string, toolName: string) =>
  apart(opName(serverId, toolName), serverId, toolName);

function apart(name: string, serverId: string, toolName: string): string {
  const hash = fnv1a(`${serverId}\n${toolName}`).toString(36);
  return `${name.slice(0, LONGEST - hash.length - 1)}_${hash}`;
}

/** Null for the name of any other operation. */
export function parseOpName(name: string): { serverToken: string; toolToken: string } | null {
  const [, serverToken, toolToken] = /^mcp__(.+?)__(.+)$/.exec(name) ?? [];
  return serverToken && toolToken ? { serverToken, toolToken } : null;
}
