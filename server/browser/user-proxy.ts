/** The proxy that the user's own programs go through, which many need to reach the web at all. */
import { inSystem32, outputOf } from '../programs/system.ts';

/** Tells which proxy requests to a URL go through; null when they go straight there. */
export type ProxyChoice = (target: URL) => URL | null;

/** The longest name that a host can have. Pages also ask for longer ones, at which some exceptions would take minutes. */
const MAX_HOST = 253;

const REGISTRY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings`;

/** The user's proxy, from the environment, or else from the system's settings. */
export async function findUserProxy(env: NodeJS.ProcessEnv, platform: string): Promise<ProxyChoice> {
  const named = fromEnvironment(env);
  if (named) return named;
  if (platform === 'win32') return fromWindows(await outputOf(inSystem32('reg.exe'), 'query', REGISTRY));
  if (platform === 'darwin') return fromMac(await outputOf('/usr/sbin/scutil', '--proxy'));
  return () => null;
}

function fromEnvironment(env: NodeJS.ProcessEnv): ProxyChoice | null {
  const read = (name: string) => env[name.toLowerCase()] || env[name];
  const all = read('ALL_PROXY');
  const plain = read('HTTP_PROXY') ?? all;
  const secure = read('HTTPS_PROXY') ?? all;
  return plain || secure ? choice(plain, secure, read('NO_PROXY')?.split(/[\s,]+/)) : null;
}

/** Reads the proxy from what `reg query` prints. The server is one for all, or a list such as "http=a:1;https=b:2". */
export function fromWindows(settings: string): ProxyChoice {
  const read = (name: string) =>
    new RegExp(String.raw`^[ \t]*${name}[ \t]+REG_\w+[ \t]+(.*)$`, 'm').exec(settings)?.[1]?.trim() ?? '';
  if (Number(read('ProxyEnable')) !== 1) return () => null;
  const servers = read('ProxyServer');
  const of = (scheme: string) =>
    servers.includes('=') ? new RegExp(`(?:^|;)${scheme}=([^;]*)`).exec(servers)?.[1] : servers;
  return choice(of('http'), of('https'), read('ProxyOverride').split(';'));
}

/** Reads the proxy from what `scutil --proxy` prints. */
export function fromMac(settings: string): ProxyChoice {
  const read = (name: string) => new RegExp(String.raw`^[ \t]*${name} : (.*)$`, 'm').exec(settings)?.[1];
  const of = (scheme: string) =>
    read(`${scheme}Enable`) === '1' ? `${read(`${scheme}Proxy`)}:${read(`${scheme}Port`)}` : undefined;
  const exceptions = /ExceptionsList : <array> \{([^{}]*)\}/.exec(settings)?.[1] ?? '';
  return choice(
    of('HTTP'),
    of('HTTPS'),
    [...exceptions.matchAll(/ : (.*)/g)].map(([, each]) => each!),
  );
}

function choice(
  plain: string | undefined,
  secure: string | undefined,
  exceptions: readonly string[] = [],
): ProxyChoice {
  const [http, https] = [proxyAt(plain), proxyAt(secure)];
  const direct = exceptions.filter(Boolean).map(matcher);
  return (target) => {
    if (direct.some((matches) => matches(target))) return null;
    return target.protocol === 'https:' ? https : http;
  };
}

/** The proxy's URL; null when there is none, and for SOCKS, which would need a protocol of its own. */
function proxyAt(address = ''): URL | null {
  const url = URL.parse(address.includes('://') ? address : `http://${address}`);
  return url?.protocol === 'http:' ? url : null;
}

/**
 * Tells whether an exception holds for a URL. It may be "intranet", ".example.com", "*.local", "192.168.*" or
 * "<local>".
 */
function matcher(exception: string): (target: URL) => boolean {
  if (exception === '<local>') return ({ hostname }) => !hostname.includes('.');
  const [, name = '', port] = /^(.*?)(?::(\d+))?$/.exec(exception.toLowerCase())!;
  const pattern = name
    .replace(/^\*?\./, '')
    .replace(/[^\w*-]/g, String.raw`\$&`)
    .replaceAll('*', '.*');
  const host = new RegExp(String.raw`^(.+\.)?${pattern}$`);
  return (target) => host.test(target.hostname.slice(-MAX_HOST)) && (!port || port === target.port);
}

export function authorization(proxy: URL | null): { 'proxy-authorization'?: string } {
  if (!proxy?.username) return {};
  const login = `${decodeURIComponent(proxy.username)}:${decodeURIComponent(proxy.password)}`;
  return { 'proxy-authorization': `Basic ${Buffer.from(login).toString('base64')}` };
}
