/** A tool server as the user has set it up: a program on this computer, or an address. */
import { fnv1a } from './fnv1a.ts';
import { asText, isRecord } from './json.ts';
import { ownIds } from './own-ids.ts';
import type { McpTool } from './protocol/mcp.ts';
import { cutText } from './text.ts';

/** The part of the store in which the server finds the user's list. */
export const STORED_SERVERS = 'ostrel_open_settings/mcpServers';

/** One entry of the setting `mcpServers`. */
export interface McpServerConfig {
  id: string;
  name: string;
  /** The server's address; empty for a program. With an address, the command counts for nothing. */
  url: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  headers: Record<string, string>;
  enabled: boolean;
}

export const text = (value: unknown) => asText(value).trim();

/** The longest id. A longer one is cut when the list is read. */
export const MAX_ID = 64;

/** The user's list, whatever is stored. An entry without address and command can't run: it stays, switched off. */
export function mcpServersOf(stored: unknown): McpServerConfig[] {
  const servers = (Array.isArray(stored) ? stored : []).filter(isRecord);
  const given = servers.map((server) => text(cutText(text(server.id), MAX_ID)));
  const ids = ownIds(given, (index, times) => {
    const end = times > 0 ? `-${times + 1}` : '';
    return cutText(given[index] || `mcp${index + 1}`, MAX_ID - end.length) + end;
  });
  return servers.map((server, index) => {
    const url = text(server.url);
    const command = text(server.command);
    return {
      id: ids[index]!,
      name: text(cutText(text(server.name) || text(server.id) || `MCP 服务器 ${index + 1}`, 80)),
      url,
      command,
      args: Array.isArray(server.args) ? server.args.map(asText) : [],
      env: texts(server.env),
      cwd: text(server.cwd),
      headers: texts(server.headers),
      enabled: server.enabled === true && Boolean(url || command),
    };
  });
}

/** Tells a list of tools from others. */
export const markOf = (tools: readonly McpTool[]): number => fnv1a(JSON.stringify(tools));

export const texts = (given: unknown): Record<string, string> => {
  const present = isRecord(given) ? Object.entries(given).filter(([, value]) => value !== null) : [];
  return Object.fromEntries(present.map(([name, value]) => [name, asText(value)]));
};

/** Patterns for keys in arguments, here one a line, or in an address: makers of servers have users put them there. */
const KEYS_IN_TEXT = [
  // `--token=…`, or `--token` and then the value
  /^-[^\s=]*(?:key|token|secret|passw(?:or)?d|auth\w{0,20}|credentials?|header)[=\n](.+)$/gim,
  // `postgresql://name:…@`
  /:\/\/[^\s/:]*:([^\s/]+)@/g,
  // A long word with both letters and digits
  /(?<![\w.~+-])((?=[\w.~+-]*\d)(?=[\w.~+-]*[a-z])[\w.~+-]{20,})/gi,
];
/** The length from which a value counts as a key. Shorter ones, such as "true", are ordinary words. */
const SHORTEST_KEY = 6;

/**
 * All texts in a server's configuration that may be keys, for logs and messages to leave out. The longest come first.
 */
export function keysOf({ url, args, env, headers }: McpServerConfig): string[] {
  const text = [...args, url].join('\n');
  const found = KEYS_IN_TEXT.flatMap((place) => [...text.matchAll(place)].map(([, key = '']) => key));
  const named = [...Object.values(env), ...Object.values(headers)];
  // A header such as "Bearer …" is often quoted without its first word.
  const all = new Set([...found, ...named, ...named.map((value) => value.replace(/^\S+\s+/, ''))]);
  return [...all].filter(({ length }) => length >= SHORTEST_KEY).toSorted((a, b) => b.length - a.length);
}
