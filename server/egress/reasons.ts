import { isLocalAddress } from '../../common/local-address.ts';
import { ProxyFailure } from './connect.ts';
import { fromVariables } from './proxies.ts';

/**
 * Why a connection failed and what the user can do, where neither the address nor the other side is the reason. Empty
 * otherwise.
 */
export function reasonHere(error: unknown, url: URL, platform: string = process.platform): string {
  if (error instanceof ProxyFailure) return `${error.message}。${remedy(error)}`;
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  if (platform === 'darwin' && code === 'EHOSTUNREACH' && isLocalAddress(url.href))
    return `连不上 ${url.host}，多半是 macOS 还没有允许。请打开「系统设置 → 隐私与安全性 → 本地网络」，允许你用来启动她的终端程序，再重新启动她`;
  return '';
}

function remedy({ code }: ProxyFailure): string {
  if (code === 'PROXY_LOGIN')
    return '请把它们写进环境变量，例如 HTTPS_PROXY=http://用户名:密码@地址:端口，再重新启动她';
  if (code === 'PROXY_FAILED') return '请检查地址有没有写错，或在代理软件里换一个节点；公司的代理，要请管理员放行';
  const end = fromVariables(process.env) ? '去掉环境变量 HTTPS_PROXY 等，再重新启动她' : '在系统的网络设置里关掉它';
  return `请打开代理软件再试；不想再用代理，就${end}`;
}
