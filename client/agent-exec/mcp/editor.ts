/** The dialog in which the user describes an MCP server, or pastes what its maker publishes. */
import type { McpServerConfig } from '../../../common/mcp.ts';
import { isRecord } from '../../base/json.ts';
import { state } from '../../state/app-state.ts';
import { showCustomAlert, showCustomModal } from '../../ui/dialogs.ts';
import { normalizeImportedMcp } from './import.ts';
import { putServer } from './servers.ts';

const json = (value: unknown) => JSON.stringify(value, null, 2);
/**
 * With `id` left empty, `normalizeImportedMcp` falls back to the entry's name and then to `mcp`.
 */
const REMOTE = json({ id: '', url: 'https://example.com/mcp', headers: {} });

export const MCP_PRESETS = [
  { label: '远程 HTTP', hint: 'Streamable HTTP：填一个 https 地址即可，不用装任何东西', value: REMOTE },
  {
    label: '本地命令',
    hint: 'stdio：在本机启动一个进程（需要装 Node / Python）',
    value: json({ id: '', command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem', '/tmp'] }),
  },
  {
    label: '从教程粘贴',
    hint: '桌面 AI 客户端用的 mcpServers 格式，粘贴进来会自动展开',
    value: json({ mcpServers: { 我的服务器: { url: 'https://example.com/mcp' } } }),
  },
];

/** Null: a new one. */
export async function editMcpServer(server: McpServerConfig | null) {
  // Picks the fields that are shown for editing; whatever else the config holds stays out of the
  // text. Fields that are undefined vanish in `JSON.stringify`.
  const shown =
    server &&
    (({ id, name, url, command, args, cwd, env, headers }) => ({ id, name, url, command, args, cwd, env, headers }))(
      server,
    );
  const text = await showCustomModal({
    title: server ? '修改 MCP 服务器' : '添加 MCP 服务器',
    message: '填一段 JSON：远程填 url（不用装东西），本地填 command。不认识字段就点下面的模板，会自动填好。',
    input: true,
    editor: true,
    rows: 14,
    presets: MCP_PRESETS,
    defaultValue: shown ? json(shown) : REMOTE,
  });
  // Without a text there is nothing to save, and the servers stay as they are.
  if (typeof text !== 'string') return;
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch (error) {
    return void showCustomAlert(
      `这段 JSON 解析失败：${(error as Error).message}\n\n请检查引号与逗号。`,
      '配置格式不对',
    );
  }
  // A published list gives one pair per server: `mcpServers` with the keys `a` and `b` yields two
  // entries named `a` and `b`. Anything else is taken as a single server without a name.
  const entries =
    isRecord(given) && isRecord(given.mcpServers) ? Object.entries(given.mcpServers) : [['', given] as const];
  for (const [name, entry] of entries) {
    const config = normalizeImportedMcp(name, entry);
    // Entries with neither an address nor a command came back as null and are passed over. The id
    // is never empty, so each server that is stored has a name to show.
    if (config) putServer({ ...config, name: config.name || config.id }, server?.id);
  }
  void state;
}
