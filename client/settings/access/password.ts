/** The access password of the local server: whether there is one, and how to set it. The texts are markdown. */
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { AuthStatus } from '../../../common/protocol/server.ts';
import { HAS_COMPUTER } from '../../platform/edition.ts';
import { fetchFromServer } from '../../platform/server/ask.ts';

const UNKNOWN = '无法获取本机访问密码状态（本地服务可能未启动）。';

export async function describeAccess(): Promise<string> {
  try {
    const reply = await fetchFromServer(ROUTES.authStatus);
    // Until the phone's server is up, the app's own page answers so.
    if (reply.status === 404) return UNKNOWN;
    if (!reply.ok) return `无法获取鉴权状态（HTTP ${reply.status}）`;
    const status = (await reply.json()) as AuthStatus;
    if (!HAS_COMPUTER && status.ok) return describeOnPhone(status);
    return status.ok ? describe(status) + whereToOpen(status) : '无法获取鉴权状态';
  } catch {
    return UNKNOWN;
  }
}

function describe({ isAdmin, isDefaultPassword, passwordManagedByConfig }: AuthStatus): string {
  if (isAdmin && passwordManagedByConfig) {
    return '访问密码已设置：本机与局域网设备打开应用都需要输入这个密码。它记在数据目录的 `config.json` 里，在下方修改也会写进那里。';
  }
  if (isAdmin && isDefaultPassword) {
    return '当前是本机。**尚未设置访问密码**：现在只有这台电脑能打开应用。请在下方设置一个密码，平板和手机就能用它登录。';
  }
  if (isAdmin) return '当前是本机管理员（已登录）。访问密码已设置：本机与局域网设备打开应用都需要输入这个密码。';
  if (isDefaultPassword) {
    return '当前设备通过局域网访问：这个实例尚未设置访问密码，任何能连接到该端口的人都可以使用全部功能。建议在这台电脑上设置访问密码。';
  }
  return '当前设备已登录（非本机）。如需修改访问密码，请在这台电脑上打开本应用操作。';
}

/** Other devices can't open the phone's page. They need the password only to fetch what it shares. */
const describeOnPhone = ({ isDefaultPassword }: AuthStatus) =>
  isDefaultPassword
    ? '**尚未设置访问密码**。它只在局域网共享时用：要把数据传给别的设备，先在下方设一个。'
    : '访问密码已设置。它只在局域网共享时用：别的设备接收这部手机的数据，要输入它。打开本应用不用输入。';

function whereToOpen({ addresses = [] }: Pick<AuthStatus, 'addresses'>): string {
  if (addresses.length === 0) return '';
  const warning = addresses[0]?.startsWith('https:')
    ? '首次打开会提示「连接不是私密连接」，点「高级」→「继续前往」即可。'
    : '';
  const places = addresses.map((address) => `\`${address}\``).join(' 或 ');
  return `\n在其它设备的浏览器里打开 ${places}。${warning}打不开的话，看看这台电脑的防火墙有没有允许 Node.js。`;
}

/** Returns what the user reads, and whether the new password is valid from now on. */
export async function setAccessPassword(typed: string, repeated: string): Promise<{ ok: boolean; text: string }> {
  const refused = (text: string) => ({ ok: false, text });
  const next = typed.trim();
  if (next.length < 8) return refused('新密码至少 8 位，且要同时含数字和一个其他字符（字母或符号）。');
  if (next !== repeated.trim()) return refused('两次输入的密码不一致，请重新输入。');
  try {
    const reply = await fetchFromServer(ROUTES.changePassword, { json: { next } });
    const answer = (await reply.json()) as { ok: boolean; message?: string; addresses?: string[] };
    const changed = HAS_COMPUTER ? CHANGED + whereToOpen(answer) : CHANGED_ON_PHONE;
    return answer.ok ? { ok: true, text: changed } : refused(answer.message || '修改失败');
  } catch (error) {
    return refused(`修改失败：${(error as Error).message}`);
  }
}

const CHANGED = `访问密码已更新，并写入数据目录的 config.json。

这台设备会保持登录；其它设备打开应用需要用新密码登录。请记牢；忘记时，在这台电脑上停下服务，删掉数据目录里的 config.json，再重新启动，就能重新设置。
`;

const CHANGED_ON_PHONE = '访问密码已更新。别的设备接收这部手机的数据时，要输入它。忘记了，在这里重新设一个就行。';
