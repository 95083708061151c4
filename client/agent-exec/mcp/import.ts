/** Reads what the user has pasted into the editor: one server, or the list that makers of servers publish. */
import type { McpServerConfig } from '../../../common/mcp.ts';
import { isRecord } from '../../base/json.ts';

const text = (value: unknown) => String(value ?? '').trim();

const texts = (value: unknown): Record<string, string> =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value)
          .filter(([, each]) => each !== null && each !== undefined)
          .map(([name, each]) => [name, String(each)]),
      )
    : {};

/** One entry of a published list. Null when it names neither an address nor a command. */
export function normalizeImportedMcp(name: string, raw: unknown): McpServerConfig | null {
  if (!isRecord(raw)) return null;
  const url = [raw.url, raw.serverUrl, raw.baseUrl, raw.endpoint].map(text).find(Boolean) ?? '';
  const command = text(raw.command);
  if (!url && !command) return null;
  const args = typeof raw.args === 'string' ? raw.args.split(/\s+/).filter(Boolean) : raw.args;
  const program = {
    command,
    args: Array.isArray(args) ? args.map(String) : [],
    env: texts(raw.env),
    cwd: text(raw.cwd),
  };
  return {
    id: text(raw.id) || name || 'mcp',
    name: text(raw.name) || name,
    url,
    ...(url ? { command: '', args: [], env: {}, cwd: '' } : program),
    headers: texts(raw.headers ?? raw.httpHeaders),
    enabled: raw.disabled !== true && raw.enabled !== false,
  };
}
