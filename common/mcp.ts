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
