import { ROUTES } from '../../../common/protocol/routes.ts';
import type { ServerInfo } from '../../../common/protocol/server.ts';
import { askServer } from '../../platform/server/ask.ts';
import { showCustomAlert, showCustomConfirm } from '../../ui/dialogs.ts';
import { openAddress } from '../../ui/open-address.ts';

/** How long the server may take to answer. The user has pressed the microphone and sees nothing yet. */
const SERVER_WAIT_MS = 5000;

let offer: Promise<void> | null = null;

/**
 * Offers to open the server's HTTPS page, since browsers give the microphone to no other. Until the dialog shows, the
 * user may press again, but reads it only once.
 */
export const offerHttpsSwitch = (): Promise<void> => (offer ??= offerOnce().finally(() => (offer = null)));

async function offerOnce(): Promise<void> {
  const port = await httpsPort();
  const { hostname, pathname, search } = location;
  const target = port && `https://${hostname}:${port}${pathname}${search}`;
  const message = `${REASON}\n\n${target ? leadTo(target) : WITHOUT_ADDRESS}`;
  const title = '语音识别不可用';
  if (!target) await showCustomAlert(message, title, { plain: true });
  else if (await showCustomConfirm(message, title, { plain: true, confirmText: '切换' })) openAddress(target);
}

/** The port of the HTTPS page; 0 when there is none, or no answer. */
const httpsPort = () =>
  askServer<ServerInfo>(ROUTES.serverInfo, { signal: AbortSignal.timeout(SERVER_WAIT_MS) }).then(
    ({ httpsPort: port }) => Number(port) || 0,
    () => 0,
  );

const REASON = `语音输入必须用 HTTPS 打开。

浏览器只在 https 或 localhost 下允许调用麦克风，http + 局域网 IP 一定不行 —— 这是浏览器的硬性规定，没法绕过。`;

const WITHOUT_ADDRESS = '请在电脑上启动服务后，用控制台打印的 https:// 地址打开。';

const leadTo = (target: string) => `现在切换到：
${target}

首次打开会提示"连接不是私密连接"，点「高级」→「继续前往」即可。
（切换后可能需要重新输一次访问密码）`;
