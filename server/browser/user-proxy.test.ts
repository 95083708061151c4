/*
 * Checks which proxy a URL is sent through, with settings given as plain objects and strings, so
 * neither the registry nor a system tool is asked. Each test builds a chooser from one source and
 * puts URLs to it through one helper. The expected values are a host with its port, or "direct".
 */
import { expect, it } from 'vitest';
import { findUserProxy, fromMac, fromWindows, type ProxyChoice } from './user-proxy.ts';

const way = (choice: ProxyChoice, url: string) => choice(new URL(url))?.host ?? 'direct';

it('follows the environment, where a variable in small letters counts first', async () => {
  // The name "home" also covers "nas.home" but not "athome", since a dot must stand before it.
  // With ":81", ".lan" holds for that port alone.
  const env = { HTTP_PROXY: 'http://a:1', https_proxy: 'b:2', HTTPS_PROXY: 'c:3', NO_PROXY: 'home, .lan:81,192.168.*' };
  const choice = await findUserProxy(env, 'linux');
  const ways = {
    'http://example.com/': 'a:1',
    'https://example.com/': 'b:2',
    'http://home/': 'direct',
    'http://nas.home/': 'direct',
    'http://athome/': 'a:1',
    'http://nas.lan:81/': 'direct',
    'http://nas.lan:82/': 'a:1',
    'http://192.168.1.1/': 'direct',
  };
  for (const [url, expected] of Object.entries(ways)) expect(way(choice, url), url).toBe(expected);

  // ALL_PROXY fills in for both schemes, so without the "*" this URL would go to a:1.
  const all = await findUserProxy({ ALL_PROXY: 'http://a:1', NO_PROXY: '*' }, 'linux');
  expect(way(all, 'https://example.com/')).toBe('direct');
});

it("follows Windows' settings", () => {
  // The flag is printed in hexadecimal: "0x1" is read as the number 1, and anything else means no
  // proxy.
  const settings = (enabled: number, server: string) =>
    [
      String.raw`HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Internet Settings`,
      `    ProxyEnable    REG_DWORD    0x${enabled}`,
      `    ProxyServer    REG_SZ    ${server}`,
      '    ProxyOverride    REG_SZ    localhost;10.*;<local>',
    ].join('\r\n');
  const one = fromWindows(settings(1, '127.0.0.1:7890'));
  expect(way(one, 'https://example.com/')).toBe('127.0.0.1:7890');
  expect(way(one, 'http://10.0.0.1/')).toBe('direct');
  expect(way(one, 'http://printer/')).toBe('direct');
  // Once the text has a "=", each scheme takes its own entry, and the one for socks goes unread.
  const two = fromWindows(settings(1, 'http=a:1;https=b:2;socks=c:3'));
  expect(way(two, 'http://example.com/')).toBe('a:1');
  expect(way(two, 'https://example.com/')).toBe('b:2');
  expect(way(fromWindows(settings(0, '127.0.0.1:7890')), 'https://example.com/')).toBe('direct');
  expect(way(fromWindows(''), 'https://example.com/')).toBe('direct');
});

it("follows macOS' settings", () => {
  // HTTP is off here, so only https URLs get the proxy, joined from HTTPSProxy and HTTPSPort.
  const choice = fromMac(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPSEnable : 1
  HTTPSPort : 7890
  HTTPSProxy : 127.0.0.1
  SOCKSEnable : 0
}`);
  expect(way(choice, 'https://example.com/')).toBe('127.0.0.1:7890');
  expect(way(choice, 'http://example.com/')).toBe('direct');
  expect(way(choice, 'https://nas.local/')).toBe('direct');
});
