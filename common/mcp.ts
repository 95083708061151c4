/** A tool server as the user has set it up: a program on this computer, or an address. */
import { isRecord } from './json.ts';
import { cutText } from './text.ts';

/** One entry of the setting `mcpServers`. */
export interface McpServerConfig {
  id: string;
  name: string;
  /** With an address, the command counts for nothing. */
  url: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  headers: Record<string, string>;
  enabled: boolean;
}

const text = (value: unknown) => String(value ?? '').trim();

/** The list as it is stored, in any state. An entry without address and command can't run: it stays, switched off. */
export const mcpServersOf = (stored: unknown): McpServerConfig[] =>
  (Array.isArray(stored) ? stored : []).filter(isRecord).map((server, index) => {
    const id = text(server.id);
    const url = text(server.url);
    const command = text(server.command);
    return {
      id: text(cutText(id || `mcp${index + 1}`, 64)),
      name: text(cutText(text(server.name) || id || `MCP 服务器 ${index + 1}`, 80)),
      url,
      command,
      args: Array.isArray(server.args) ? server.args.map(String) : [],
      env: texts(server.env),
      cwd: text(server.cwd),
      headers: texts(server.headers),
      enabled: server.enabled === true && Boolean(url || command),
    };
  });

const texts = (stored: unknown): Record<string, string> =>
  isRecord(stored) ? Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, String(value)])) : {};

const KEY_NAME = /(key|token|secret|passw(or)?d|auth\w*|credentials?|header)$/i;
/** Long, and with both letters and digits. */
const LIKE_A_KEY = /^(?=.*\d)(?=.*[a-z])[\w.~+-]{20,}$/i;
/** Shorter values, such as "true", are ordinary words. */
const SHORTEST_KEY = 6;

/** What may be a key in a server's configuration, for logs and messages to leave out. The longest come first. */
export function keysOf({ url, args, env, headers }: McpServerConfig): string[] {
  const flags = args.map((arg, at) => /^(-.*?)=(.*)$/s.exec(arg)?.slice(1) ?? [args[at - 1] ?? '', arg]);
  const named = [...Object.values(env), ...Object.values(headers)];
  for (const [flag = '', value = ''] of flags) if (KEY_NAME.test(flag)) named.push(value);
  const plain = [...args, url];
  const inAddresses = plain.flatMap((each) => /:\/\/[^\s/]*?:([^\s/]+)@/.exec(each)?.[1] ?? []);
  const alike = plain.flatMap((each) => each.split(/[\s=:/?&@,]+/)).filter((word) => LIKE_A_KEY.test(word));
  // A header such as "Bearer …" is often quoted without its first word.
  const found = [...named, ...named.flatMap((value) => value.split(/\s+/)), ...inAddresses, ...alike];
  return [...new Set(found)].filter(({ length }) => length >= SHORTEST_KEY).toSorted((a, b) => b.length - a.length);
}
