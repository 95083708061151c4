/**
 * The button of the MCP editor that tries a connection. The outcome stands in a line below the text, since the dialog
 * stays open.
 */
import type { McpServerConfig } from '../../../../common/mcp.ts';
import { elements } from '../../../ui/elements.ts';
import type { ModalOptions } from '../../../ui/modal/modal.ts';
import { normalizeImportedMcp, readPasted } from './import.ts';
import { testServer } from './requests.ts';

type Outcome = [tone: 'ok' | 'danger' | 'dim', text: string];

/** The time after which the user is told why a program takes so long. */
const SLOW_MS = 15_000;

/** Makes the button. `closed` is aborted when the dialog closes, and the line with the outcome goes. */
export function makeMcpTestAction(closed: AbortSignal): ModalOptions['extraAction'] {
  const line = makeTestStatusLine();
  closed.addEventListener('abort', () => line.remove());
  const show = ([tone, outcome]: Outcome) => {
    if (closed.aborted) return;
    elements.customModalEditor!.after(line);
    line.className = `mcp-test text-${tone}`;
    line.textContent = outcome;
    line.scrollTop = 0;
    // A phone's keyboard may cover the line.
    line.scrollIntoView({ block: 'nearest' });
  };
  return {
    text: '测试连接',
    async onClick(text, { setText }) {
      let slow: ReturnType<typeof setTimeout> | undefined;
      const outcome = await test(text, closed, ({ url }) => {
        setText('连接中…');
        if (!url) slow = setTimeout(show, SLOW_MS, ['dim', '还在连接。第一次启动要先下载，可能要几分钟。']);
      });
      clearTimeout(slow);
      show(outcome);
    },
  };
}

function makeTestStatusLine(): HTMLElement {
  const line = document.createElement('p');
  line.role = 'status';
  return line;
}

async function test(
  text: string,
  closed: AbortSignal,
  onConnecting: (server: McpServerConfig) => void,
): Promise<Outcome> {
  let server: McpServerConfig | null;
  try {
    const pasted = readPasted(text);
    if ('list' in pasted && pasted.list.length === 0) return ['danger', 'mcpServers 是空的。'];
    server = 'list' in pasted ? normalizeImportedMcp(...pasted.list[0]!) : normalizeImportedMcp('', pasted.single);
  } catch (error) {
    return ['danger', `JSON 解析失败，先修好格式再测试：\n${(error as Error).message}`];
  }
  if (!server) return ['danger', '需要 url（远程）或 command（本地），否则连不上。'];
  onConnecting(server);
  try {
    const { ok, serverInfo, tools = [], message } = await testServer(server, closed);
    const name = serverInfo?.name ? `（${serverInfo.name}）` : '';
    return ok
      ? [
          'ok',
          `✓ 连接成功${name} · ${tools.length} 个工具${tools.length > 0 ? `：${tools.join('、')}` : '（没有提供工具）'}`,
        ]
      : ['danger', `✗ 连不上${name}：${message || '未知原因'}（常见原因：地址写错、令牌无效、需要特定请求头）`];
  } catch (error) {
    return ['danger', `✗ 测试请求发不出去：${(error as Error).message}`];
  }
}
