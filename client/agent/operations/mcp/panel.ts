/** The MCP page of the settings: the user's servers and their states. */
import { live } from 'lit-html/directives/live.js';
import type { McpServerConfig } from '../../../../common/mcp.ts';
import type { McpServerState } from '../../../../common/protocol/mcp.ts';
import { keepUpToDate, settingsSections } from '../../../settings/frame/sections.ts';
import { agentAccessDisabled } from '../../../state/agent-access.ts';
import { state } from '../../../state/app-state.ts';
import { changes } from '../../../state/changes.ts';
import { isOverlayOpen } from '../../../state/view.ts';
import { showCustomConfirm } from '../../../ui/dialogs.ts';
import { byId } from '../../../ui/elements.ts';
import { literalText } from '../../../ui/modal/literal.ts';
import { draw, html, icon, repeat } from '../../../ui/template.ts';
import { editMcpServer } from './editor.ts';
import { describeTools, type McpRegistrationResult, mcpChanged, OstrelMcp } from './registration.ts';
import { askForStates, stopServers } from './requests.ts';
import { removeServer, switchServer } from './servers.ts';

/**
 * The pause before the states are asked for again while a server is starting, in milliseconds.
 */
const STARTING_MS = 1000;
/**
 * At most one refresh waits here, since each refresh clears it before it sets another.
 */
let nextRefresh: ReturnType<typeof setTimeout> | undefined;

/** The states of the MCP servers; null while the local server can't tell. */
let states: McpServerState[] | null = [];
/** The outcome of the button that connects again, until the settings are opened anew. */
let reconnected: McpRegistrationResult | null = null;

/**
 * Ties the panel to its buttons and to the events that change it. It is meant to run once: another
 * call would add the button listeners again, and one click would then act twice.
 */
export function startMcpPanel() {
  byId('mcpAddBtn').addEventListener('click', () => void editMcpServer(null));
  byId('mcpRefreshBtn').addEventListener('click', () => void reconnect());
  settingsSections.fill.add(() => {
    reconnected = null;
    drawPanel();
  });
  keepUpToDate(byId('ext-mcp'), refreshMcpList);
  // A success may stay, because `describePanel` counts the registered tools anew with each
  // drawing. A failure holds a fixed message that a later answer can make untrue.
  mcpChanged.add(() => {
    // The message about a failed connection goes with the next answer.
    if (!reconnected?.ok) reconnected = null;
    return refreshMcpList();
  });
  // A changed setting needs only a drawing: the cards read the list from the settings, and the
  // last known states still serve.
  changes.settings.add(drawPanel);
}

/**
 * Fetches the states, draws them, and comes back after a second as long as one of them is
 * starting. With the settings closed it returns before it sets a timer, which ends that chain. It
 * also ends when the states come back as null.
 */
async function refreshMcpList() {
  if (!isOverlayOpen('settings')) return;
  states = await askForStates();
  drawPanel();
  // Another page may have started the server, and then no event tells this page how it went.
  clearTimeout(nextRefresh);
  if (states?.some((each) => each.state === 'starting')) nextRefresh = setTimeout(refreshMcpList, STARTING_MS);
}

/**
 * Checks the overlay itself, since the settings may have been closed while `refreshMcpList` waited
 * for its answer.
 */
function drawPanel() {
  if (!isOverlayOpen('settings')) return;
  const { mcpServers } = state.settings;
  draw(byId('mcpHint'), describePanel());
  byId('mcpEmpty').classList.toggle('hidden', mcpServers.length > 0);
  draw(
    byId('mcpList'),
    repeat(mcpServers, ({ id }) => id, card),
  );
}

/**
 * The first case that applies wins: unknown states, then disabled access, then the outcome of
 * reconnecting. So a failed reconnection stays hidden while the states are null. The empty list at
 * the start is not null, and brings no warning before the first answer.
 */
function describePanel() {
  if (!states)
    return html`<span class="text-warn">
      MCP 是外部工具服务：本应用当客户端去连它，把它提供的工具并进 AI 的能力清单。当前本机服务不可用，状态未知（配置仍可编辑）。
    </span>`;
  if (agentAccessDisabled())
    return html`<span class="text-warn">
      AI 权限是「关闭」，所以 MCP 服务器都不启动。要用它们，就在「设置 → 能力 → AI 权限」里换一档。
    </span>`;
  if (!reconnected) return html`<strong>外部工具服务</strong>，运行在你的页面之外；只加自己信得过的服务器。`;
  // The number grows while others are still starting.
  return reconnected.ok
    ? html`<span class="text-ok">已重新连接：当前共 ${OstrelMcp.registered.length} 个 MCP 工具可用。</span>`
    : html`<span class="text-danger">重新连接失败：${reconnected.message || '未知原因'}</span>`;
}

function card(server: McpServerConfig) {
  const { id, name, url, command, args, enabled } = server;
  const label = name || id;
  const [tone, text] = describe(
    server,
    states?.find((each) => each.id === id),
  );
  // The command is shown to the letter: the server may have come with somebody else's backup, and wait here to be
  // switched on.
  const line = literalText(url ? `HTTP · ${url}` : [command, ...args].join(' '));
  // A click changes the checkbox without the template knowing. `live` compares with the checkbox
  // itself rather than with the value drawn last, so the next drawing sets it to the stored
  // setting.
  return html`<article class="card mod-card" aria-label=${label}>
    <div class="card-head">
      <div class="mod-title"><strong class="card-title">${label}</strong><span class="chip">${id}</span></div>
      <input
        type="checkbox"
        role="switch"
        class="switch hit"
        title="启用 / 停用这台 MCP 服务器"
        aria-label="启用 ${label}"
        .checked=${live(enabled)}
        @change=${({ target }: Event) => switchServer(id, (target as HTMLInputElement).checked)}
      />
    </div>
    <p class="card-text mod-text"><span class="text-${tone}">${text}</span></p>
    <code class="mcp-line truncate" title=${url ? '远程 MCP 服务（Streamable HTTP）' : line}>${line}</code>
    <div class="card-foot">
      ${button('', 'pencil', '修改配置', () => editMcpServer(server))}
      ${button('danger mod-del-btn', 'trash', '删除', () => remove(server))}
    </div>
  </article>`;

  // The label of the server is part of the accessible name, because the same buttons stand on each
  // card.
  function button(className: string, drawing: string, title: string, press: () => unknown) {
    return html`<button
      type="button"
      class="btn-icon ${className}"
      title=${title}
      aria-label="${title}：${label}"
      @click=${press}
    >
      ${icon(drawing)}
    </button>`;
  }
}

/**
 * The tone becomes the end of a `text-` class in `card`. The setting is looked at before the
 * state, since the states may be older than the switch: a server just turned off could still be
 * listed as ready.
 */
function describe({ enabled }: McpServerConfig, found?: McpServerState): [tone: string, text: string] {
  if (!enabled) return ['dim', '已停用'];
  switch (found?.state) {
    case 'ready':
      return ['ok', `已连接 · ${describeTools(found.id, found.tools)}`];
    case 'error':
      return ['danger', `起不来：${found.error || '未知原因'}`];
    case 'starting':
      return ['dim', `正在启动…${found.delay ?? ''}`];
    default:
      return ['dim', agentAccessDisabled() ? '未启动' : '未启动（第一次调用时自动启动）'];
  }
}

/**
 * Only the id is passed on after the question, so the removal works on the list as it is by then,
 * not as it was when the card was drawn.
 */
async function remove({ id, name }: McpServerConfig) {
  const question = `删除 MCP 服务器「${name || id}」？\n\n只删配置，不会动它自己的程序文件。`;
  if (await showCustomConfirm(question, undefined, { plain: true })) removeServer(id);
}

/**
 * The servers must be stopped before the tools are asked for, as that request is what starts them
 * again. A failed stop doesn't keep the rest from running. The result may come while some servers
 * are still starting; the refresh at the end then keeps following them.
 */
async function reconnect() {
  reconnected = null;
  await stopServers();
  reconnected = await OstrelMcp.registerMcpOps();
  await refreshMcpList();
}
