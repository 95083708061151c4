/** The MCP page of the settings: the user's servers, each with what has become of it. */
import { live } from 'lit-html/directives/live.js';
import type { McpServerConfig } from '../../../common/mcp.ts';
import type { McpServerState } from '../../../common/protocol.ts';
import { extTabShown } from '../../settings/frame/extensions.ts';
import { settingsSections } from '../../settings/frame/sections.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { isOverlayOpen } from '../../state/view.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { draw, html, icon, repeat } from '../../ui/template.ts';
import { editMcpServer } from './editor.ts';
import { mcpChanged, OstrelMcp } from './registration.ts';
import { askForStates, stopServers } from './requests.ts';
import { removeServer, switchServer } from './servers.ts';

/**
 * The `!` only quiets the compiler: an id that the page lacks gives null and fails at its first
 * use.
 */
const byId = (id: string) => document.getElementById(id)!;

/** Null while the server can't tell. */
let states: McpServerState[] | null = [];

/**
 * Opening the settings, showing this tab and a change of the tools ask the server for new states.
 * A change of the settings only redraws, with the states at hand. Nothing is drawn here yet.
 */
export function startMcpPanel() {
  byId('mcpAddBtn').addEventListener('click', () => void editMcpServer(null));
  byId('mcpRefreshBtn').addEventListener('click', () => void reconnect());
  settingsSections.opened.add(refreshMcpList);
  extTabShown.add((name) => name === 'ext-mcp' && refreshMcpList());
  mcpChanged.add(refreshMcpList);
  changes.settings.add(drawList);
}

async function refreshMcpList() {
  // `mcpChanged` can also fire while the settings are closed; no request is made then.
  if (!isOverlayOpen('settings')) return;
  drawList();
  // The draw before this line shows the current list at once, with the states of the last answer.
  // A null answer replaces those too, so no card goes on claiming a connection that can't be
  // confirmed.
  states = await askForStates();
  drawList();
}

function drawList() {
  const { mcpServers } = state.settings;
  byId('mcpEmpty').classList.toggle('hidden', mcpServers.length > 0);
  // Keyed by id, so a card's elements stay with their server when another one is removed.
  draw(
    byId('mcpList'),
    repeat(mcpServers, ({ id }) => id, card),
  );
}

function card(server: McpServerConfig) {
  const { id, name, url, command, args, enabled } = server;
  const label = name || id;
  // Nothing is found when `states` is null or doesn't list the server; `describe` then takes its
  // default.
  const [tone, text] = describe(
    server,
    states?.find((each) => each.id === id),
  );
  return html`<article class="card mcp-card" aria-label=${label}>
    <div class="card-head">
      <strong class="card-title">${label}</strong><span class="chip">${id}</span>
      <input
        type="checkbox"
        role="switch"
        class="switch hit ml-auto"
        title="启用 / 停用这台 MCP 服务器"
        aria-label="启用 ${label}"
        .checked=${live(enabled)}
        @change=${({ target }: Event) => switchServer(id, (target as HTMLInputElement).checked)}
      />
    </div>
    <p class="card-text text-${tone}">${text}</p>
    <code class="truncate" title=${url ? '远程 MCP 服务（Streamable HTTP）' : ''}>
      ${url ? `HTTP · ${url}` : [command, ...args].join(' ')}
    </code>
    <div class="card-foot">
      <button type="button" class="btn-icon" title="修改配置" aria-label="修改配置：${label}" @click=${() => editMcpServer(server)}>
        ${icon('pencil')}
      </button>
      <button type="button" class="btn-icon danger" title="删除" aria-label="删除：${label}" @click=${() => remove(server)}>
        ${icon('trash')}
      </button>
    </div>
  </article>`;
}

/**
 * The switch outranks the last known state: a server that was ready with 3 tools reads 已停用 once it
 * is disabled, without waiting for the next answer.
 */
function describe({ enabled }: McpServerConfig, found?: McpServerState): [tone: string, text: string] {
  if (!enabled) return ['dim', '已停用'];
  switch (found?.state) {
    case 'ready':
      return ['ok', `已连接 · ${found.tools} 个工具`];
    case 'error':
      return ['danger', `起不来：${found.error || '未知原因'}`];
    case 'starting':
      return ['dim', '正在启动…'];
    default:
      return ['dim', '未启动（第一次调用时自动启动）'];
  }
}

async function remove({ id, name }: McpServerConfig) {
  if (await showCustomConfirm(`删除 MCP 服务器「${name || id}」？\n\n只删配置，不会动它自己的程序文件。`))
    removeServer(id);
}

async function reconnect() {
  // Has to come first, since the stopped servers start anew with the list of tools that is asked
  // for next. A failed stop is swallowed, and the list is asked for anyway.
  await stopServers();
  // The cards follow through `mcpChanged`. After ten seconds this returns what is known by then,
  // so the count may leave out servers that are still starting.
  const { ok, count, message } = await OstrelMcp.registerMcpOps();
  const hint = byId('mcpHint');
  hint.textContent = ok ? `已重新连接：当前共 ${count} 个 MCP 工具可用。` : `重新连接失败：${message || '未知原因'}`;
  hint.className = `set-note text-${ok ? 'ok' : 'danger'}`;
}
