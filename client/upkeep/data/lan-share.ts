/** Opens a share, from which another device in the network can fetch everything for a few minutes. */
import type { LanShareInfo, OpenShareReply } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { askServer, unanswered } from '../../platform/server/ask.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { exportSecretsHeader } from './requests.ts';

export function startLanShare() {
  const button = document.getElementById('lanShareOpenBtn') as HTMLButtonElement;
  button.addEventListener('click', () => void withSettingsTestButton(button, '开启中…', openLanShare));
}

async function openLanShare() {
  const request = { json: {}, headers: await exportSecretsHeader() };
  const reply: OpenShareReply = await askServer<OpenShareReply>(ROUTES.openShare, request).catch(unanswered);
  const { ok, message, share } = reply;
  // These dialogs aren't awaited: nothing depends on when the user closes them.
  if (ok && share) void showCustomAlert(lanShareAddressText(share), '局域网共享已开启');
  else void showCustomAlert(`开启失败：${message}`, '局域网共享', { plain: true });
}

/** What the user has to tell the other person: the address and how long it is valid. */
export function lanShareAddressText({ addresses, port, expiresAt }: Partial<LanShareInfo>): string {
  const minutes = expiresAt ? Math.round((expiresAt - Date.now()) / 60_000) : 0;
  const opened = `局域网共享已开启（${minutes} 分钟后自动关闭）。\n\n`;
  if (!addresses?.length) {
    return `${opened}本机没探到局域网 IPv4 地址，无法自动给出可用的 IP。

共享端口：${port || '（未知）'}

请在系统设置里查本机 Wi-Fi 的 IP（形如 192.168.x.x），和上面的端口一起填到对方的「局域网接收共享」里。如果本机根本没连 Wi-Fi / 网线，对方是连不上的。`;
  }
  const lines = addresses.map((each) => {
    const label = each.label && `${each.label}：`;
    return `• ${label}IP ${each.ip}\u3000端口 ${each.port ?? port}`;
  });
  return `${opened}把这台设备的 IP、端口告诉对方：

${lines.join('\n')}

对方登录用的是这台设备的**访问密码**（设置 → 高级设置 → 访问密码）。
对方点「局域网接收共享」，填上面的 IP、端口和这台设备的访问密码即可。`;
}
