import { ProxyFailure } from './connect.ts';
import { hostOf, isNear } from './proxies.ts';

/**
 * Why a connection failed and what the user can do, where neither the address nor the other side is the reason. Empty
 * otherwise.
 */
export function reasonHere(error: unknown, url: URL, platform: string = process.platform): string {
  if (error instanceof ProxyFailure)
    return `${error.message}。请打开代理软件再试；不想再用代理，就在系统的网络设置里关掉它`;
  const { code } = (error ?? {}) as NodeJS.ErrnoException;
  if (platform === 'darwin' && code === 'EHOSTUNREACH' && isNear(hostOf(url)))
    return `连不上 ${url.host}，多半是 macOS 还没有允许。请打开「系统设置 → 隐私与安全性 → 本地网络」，允许你用来启动她的终端程序，再重新启动她`;
  return '';
}
