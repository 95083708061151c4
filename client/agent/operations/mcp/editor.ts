/** The dialog in which the user describes an MCP server, or pastes what its maker publishes. */
import { MAX_ID, type McpServerConfig } from '../../../../common/mcp.ts';
import type { McpServerTools } from '../../../../common/protocol/mcp.ts';
import { isRecord } from '../../../base/json.ts';
import { cutText } from '../../../base/text.ts';
import { state } from '../../../state/app-state.ts';
import { isOverlayOpen } from '../../../state/view.ts';
import { showCustomAlert, showCustomModal } from '../../../ui/dialogs.ts';
import { makeMcpTestAction } from './connection-test.ts';
import { normalizeImportedMcp, readPasted } from './import.ts';
import { describeTools, mcpChanged, OstrelMcp } from './registration.ts';
import { askForStates } from './requests.ts';
import { addServers, putServer } from './servers.ts';

/**
 * How long a new server may take until the dialog about its start no longer appears: the user is busy with something
 * else by then.
 */
const PATIENCE_MS = 10_000;
const EXAMPLE_URL = 'https://example.com/mcp';

const json = (value: unknown) => JSON.stringify(value, null, 2);

const MCP_PRESETS = [
  {
    label: '远程 HTTP',
    hint: 'Streamable HTTP：填一个 https 地址即可，不用装任何东西',
    value: json({ id: '', url: EXAMPLE_URL, headers: {} }),
  },
  {
    label: '本地命令',
    hint: 'stdio：在本机启动一个进程（需要装 Node / Python）',
    value: json({ id: '', command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem', '/tmp'] }),
  },
  {
    label: '从教程粘贴',
    hint: '桌面 AI 客户端用的 mcpServers 格式，粘贴进来会自动展开',
    value: json({ mcpServers: { 我的服务器: { url: EXAMPLE_URL } } }),
  },
];

/** Why the user's entry can't be used. */
class Refusal extends Error {
  readonly title: string;

  constructor(title: string, message: string) {
    super(message);
    this.title = title;
  }
}

/** Opens the editor. `edited` is null for a new server. */
export async function editMcpServer(edited: McpServerConfig | null) {
  let text = mcpEditorDefaultValue(edited);
  for (;;) {
    const entered = await askForText(text, edited);
    if (entered === null) return;
    try {
      return void (await saveEntered(entered, edited));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      await showCustomAlert(error.message, error.title, { plain: true });
      text = entered;
    }
  }
}

function mcpEditorDefaultValue(edited: McpServerConfig | null): string {
  if (!edited) return MCP_PRESETS[0]!.value;
  const { id, name, url, command, args, cwd, env, headers } = edited;
  return json({ id, name, url, command, args, cwd, env, headers });
}

async function askForText(defaultValue: string, edited: McpServerConfig | null): Promise<string | null> {
  const closed = new AbortController();
  const text = await showCustomModal({
    title: edited ? '修改 MCP 服务器' : '添加 MCP 服务器',
    message: '填一段 JSON：远程填 url（不用装东西），本地填 command。不认识字段就点下面的模板，会自动填好。',
    input: true,
    editor: true,
    rows: 14,
    presets: MCP_PRESETS,
    defaultValue,
    savedValue: mcpEditorDefaultValue(edited),
    extraAction: makeMcpTestAction(closed.signal),
  });
  closed.abort();
  return typeof text === 'string' ? text : null;
}

async function saveEntered(text: string, edited: McpServerConfig | null) {
  let pasted;
  try {
    pasted = readPasted(text);
  } catch (error) {
    throw new Refusal('配置格式不对', `这段 JSON 解析失败：${(error as Error).message}\n\n请检查引号与逗号。`);
  }
  if ('list' in pasted) return importServers(pasted.list);
  const server = checkedServer(pasted.single, edited);
  putServer(server, edited?.id);
  if (!edited) await tellAdded(server);
}

function checkedServer(entered: unknown, edited: McpServerConfig | null): McpServerConfig {
  const { mcpServers } = state.settings;
  const given = isRecord(entered) ? String(entered.id ?? '').trim() : '';
  const id = cutText(given, MAX_ID) || `mcp${mcpServers.length + 1}`;
  const server = normalizeImportedMcp(id, entered);
  if (!server)
    throw new Refusal('缺少连接方式', '要么填 url（远程服务），要么填 command（本地进程），否则这台服务器连不上。');
  if (server.url && !/^https?:\/\//i.test(server.url))
    throw new Refusal('地址格式不对', `url 必须以 http:// 或 https:// 开头。填的是：${server.url}`);
  if (id !== edited?.id && mcpServers.some((other) => other.id === id))
    throw new Refusal('id 重复', `id「${id}」已经有一台服务器在用了。它是这台服务器的身份，不能重复。`);
  return { ...server, id };
}

/**
 * Tells the user how many tools a new server has, or why it didn't start. If it takes longer, its card in the settings
 * tells.
 */
async function tellAdded({ id, name }: McpServerConfig) {
  const server = await new Promise<McpServerTools | null>((tell) => {
    const leave = mcpChanged.add(() => {
      const found = OstrelMcp.getServers().find((server) => server.id === id);
      if (found && !found.starting) tell(found);
    });
    setTimeout(() => (leave(), tell(null)), PATIENCE_MS);
  });
  const outcome = server && (await describeStart(server));
  if (!outcome || !isOverlayOpen('settings')) return;
  await showCustomAlert(`已添加「${name}」，${outcome}`, 'MCP 服务器已添加', { plain: true });
}

async function describeStart({ id, ok, tools }: McpServerTools): Promise<string> {
  if (tools.length > 0) return `它提供了 ${describeTools(id, tools.length)}。\n\nAI 现在可以在需要时调用它们了。`;
  if (ok) return '但它一个工具都没暴露。\n\n确认那条命令本身能单独跑起来（在终端里试一次）。';
  const found = (await askForStates())?.find((each) => each.id === id);
  return `但它起不来：${found?.error || '未知原因'}\n\n点它卡片上的铅笔，就能修改配置。`;
}

async function importServers(list: [name: string, entry: unknown][]) {
  if (list.length === 0) throw new Refusal('没有内容', '这段配置里 mcpServers 是空的，没有可导入的服务器。');
  const servers = list.map(([name, entry]) => normalizeImportedMcp(name, entry));
  const skipped = list.filter((_, index) => !servers[index]).map(([name]) => name);
  if (skipped.length === list.length)
    throw new Refusal(
      '没有可导入的项',
      `这段配置里没有可识别的服务器（需要 command 或 url）。\n\n跳过的：${skipped.join('、')}`,
    );
  const ids = addServers(servers.filter((server) => server !== null));
  const rest = skipped.length > 0 ? `\n\n跳过 ${skipped.length} 项（缺 command / url）：${skipped.join('、')}` : '';
  await showCustomAlert(
    `已导入 ${ids.length} 台服务器：${ids.join('、')}${rest}\n\n它们默认是启用状态，点「刷新」可以立刻连接。`,
    '导入完成',
    { plain: true },
  );
}
