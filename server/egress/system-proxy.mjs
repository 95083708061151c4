/**
 * The proxy that the user has set in the system, as their browsers follow it. The first `npm start` asks for it, too, on
 * whatever Node the machine has, so the syntax is one that old versions read.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';

const REGISTRY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

/**
 * The command that prints the system's settings, and what reads the proxy from that, in the form of environment variables.
 * `script` is the address of a script that chooses the proxy in a browser.
 */
export function systemProxy(platform) {
  const system32 = join(process.env.SystemRoot || 'C:\\Windows', 'System32');
  if (platform === 'win32') return { command: [join(system32, 'reg.exe'), 'query', REGISTRY], read: fromWindows };
  if (platform === 'darwin') return { command: ['/usr/sbin/scutil', '--proxy'], read: fromMac };
  if (/KDE/.test(process.env.XDG_CURRENT_DESKTOP)) {
    const folder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    return { command: ['cat', join(folder, 'kioslaverc')], read: fromKde };
  }
  return { command: ['gsettings', 'list-recursively', 'org.gnome.system.proxy'], read: fromGnome };
}

/**
 * The address of a proxy as people mean it. Many leave out the scheme, put quotes around it, or write "https://" because of
 * the pages that they want to open, though no proxy on their own computer speaks it.
 */
export function proxyAddress(written) {
  const address = written.trim().replace(/^"(.*)"$/, '$1');
  const spoken = address.replace(/^https(?=:\/\/(127\.|localhost|\[::1\]))/i, 'http');
  return !spoken || spoken.includes('://') ? spoken : `http://${spoken}`;
}

/**
 * The first proxy that a script names, as proxy programs and companies write them for browsers; empty without one. The script
 * isn't run: whoever sends it could do anything here.
 */
export function proxyInScript(script) {
  const [, kind, place] = script.match(/["'; ](PROXY|HTTPS?|SOCKS5?) +([\w.-]+:\d+)/i) || [];
  return place ? `${{ PROXY: 'http', HTTP: 'http', HTTPS: 'https' }[kind.toUpperCase()] || 'socks5'}://${place}` : '';
}

const first = (text, pattern) => (text.match(pattern) || ['', ''])[1].trim();

const variables = (http, https, socks, exceptions, script) => {
  const at = (address, scheme) => address && (address.includes('://') ? address : `${scheme}://${address}`);
  return {
    http_proxy: at(http, 'http') || at(socks, 'socks5'),
    https_proxy: at(https, 'http') || at(socks, 'socks5'),
    no_proxy: exceptions.map((each) => each.trim()).join(','),
    script,
  };
};

/** The server is one for all, or a list such as "http=a:1;https=b:2;socks=c:3". */
export function fromWindows(printed) {
  const read = (name) => first(printed, new RegExp(`^[ \\t]*${name}[ \\t]+REG_\\w+[ \\t]+(.*)$`, 'm'));
  const servers = Number(read('ProxyEnable')) === 1 ? read('ProxyServer') : '';
  const of = (scheme) => first(servers, new RegExp(`(?:^|;)[ \\t]*${scheme}=([^;]*)`));
  const [http, https] = servers.includes('=') ? [of('http'), of('https')] : [servers, servers];
  return variables(http, https, of('socks'), read('ProxyOverride').split(';'), read('AutoConfigURL'));
}

export function fromMac(printed) {
  // What follows holds for single network interfaces.
  const [general] = printed.split('__SCOPED__');
  const read = (name) => first(general, new RegExp(`^[ \\t]*${name} : (.*)$`, 'm'));
  const of = (name) => (read(`${name}Enable`) === '1' ? `${read(`${name}Proxy`)}:${read(`${name}Port`)}` : '');
  const exceptions = first(general, /ExceptionsList : <array> \{([^{}]*)\}/).match(/ : .*/g) || [];
  const script = read('ProxyAutoConfigEnable') === '1' ? read('ProxyAutoConfigURLString') : '';
  const direct = exceptions.map((each) => each.slice(3));
  return variables(of('HTTP'), of('HTTPS'), of('SOCKS'), direct, script);
}

export function fromGnome(printed) {
  const setting = (name) => first(printed, new RegExp(`^org\\.gnome\\.system\\.proxy${name} (.*)$`, 'm'));
  const read = (name) => setting(name).replace(/^'|'$/g, '');
  const isManual = read(' mode') === 'manual';
  const of = (kind) => (isManual && read(`.${kind} host`) ? `${read(`.${kind} host`)}:${read(`.${kind} port`)}` : '');
  const exceptions = setting(' ignore-hosts').match(/'[^']*'/g) || [];
  const script = read(' mode') === 'auto' ? read(' autoconfig-url') : '';
  const direct = exceptions.map((each) => each.slice(1, -1));
  return variables(of('http'), of('https'), of('socks'), direct, script);
}

/** Each proxy is written like "http://127.0.0.1 7890". */
export function fromKde(printed) {
  const read = (name) => first(printed, new RegExp(`^${name}=(.*)$`, 'm'));
  const type = read('ProxyType');
  const of = (kind) => (type === '1' ? read(`${kind}Proxy`).replace(/^\w+:\/\/(\S+) /, '$1:') : '');
  const script = type === '2' ? read('Proxy Config Script') : '';
  return variables(of('http'), of('https'), of('socks'), read('NoProxyFor').split(','), script);
}
