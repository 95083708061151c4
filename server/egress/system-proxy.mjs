/**
 * The proxy that the user has set in the system, as their browsers follow it. The first `npm start` asks for it, too, on
 * whatever Node the machine has, so the syntax is one that old versions read.
 */
import { join } from 'node:path';

const REGISTRY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

/**
 * The command that prints the system's settings, and what reads the proxy from that, in the form of environment variables.
 * `script` is the address of a script that would choose the proxy, which only browsers can run.
 */
export function systemProxy(platform) {
  const system32 = join(process.env.SystemRoot || 'C:\\Windows', 'System32');
  if (platform === 'win32') return { command: [join(system32, 'reg.exe'), 'query', REGISTRY], read: fromWindows };
  if (platform === 'darwin') return { command: ['/usr/sbin/scutil', '--proxy'], read: fromMac };
  return { command: ['gsettings', 'list-recursively', 'org.gnome.system.proxy'], read: fromGnome };
}

const NONE = { http_proxy: '', https_proxy: '', no_proxy: '', script: '' };

const first = (text, pattern) => (text.match(pattern) || ['', ''])[1].trim();

/** The server is one for all, or a list such as "http=a:1;https=b:2;socks=c:3". */
export function fromWindows(printed) {
  const read = (name) => first(printed, new RegExp(`^[ \\t]*${name}[ \\t]+REG_\\w+[ \\t]+(.*)$`, 'm'));
  const servers = Number(read('ProxyEnable')) === 1 ? read('ProxyServer') : '';
  const of = (scheme) => first(servers, new RegExp(`(?:^|;)[ \\t]*${scheme}=([^;]*)`));
  const socks = of('socks') && `socks5://${of('socks')}`;
  return {
    http_proxy: servers.includes('=') ? of('http') || socks : servers,
    https_proxy: servers.includes('=') ? of('https') || socks : servers,
    no_proxy: read('ProxyOverride').replace(/;/g, ','),
    script: read('AutoConfigURL'),
  };
}

export function fromMac(printed) {
  const read = (name) => first(printed, new RegExp(`^[ \\t]*${name} : (.*)$`, 'm'));
  const of = (name) => (read(`${name}Enable`) === '1' ? `${read(`${name}Proxy`)}:${read(`${name}Port`)}` : '');
  const socks = of('SOCKS') && `socks5://${of('SOCKS')}`;
  const exceptions = first(printed, /ExceptionsList : <array> \{([^{}]*)\}/);
  return {
    http_proxy: of('HTTP') || socks,
    https_proxy: of('HTTPS') || socks,
    no_proxy: (exceptions.match(/ : .*/g) || []).map((each) => each.slice(3).trim()).join(','),
    script: read('ProxyAutoConfigEnable') === '1' ? read('ProxyAutoConfigURLString') : '',
  };
}

export function fromGnome(printed) {
  const read = (name) =>
    first(printed, new RegExp(`^org\\.gnome\\.system\\.proxy${name} (.*)$`, 'm')).replace(/^'|'$/g, '');
  const of = (name) => (read(`${name} host`) ? `${read(`${name} host`)}:${read(`${name} port`)}` : '');
  if (read(' mode') === 'auto') return { ...NONE, script: read(' autoconfig-url') };
  if (read(' mode') !== 'manual') return NONE;
  const socks = of('.socks') && `socks5://${of('.socks')}`;
  return {
    http_proxy: of('.http') || socks,
    https_proxy: of('.https') || socks,
    no_proxy: (read(' ignore-hosts').match(/'[^']*'/g) || []).map((each) => each.slice(1, -1)).join(','),
    script: '',
  };
}
