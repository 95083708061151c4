import { once } from 'node:events';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, vi } from 'vitest';
import { outputOf } from '../programs/system.ts';
import { followUserProxy, fromVariables } from './proxies.ts';
import { fromGnome, fromMac, fromWindows } from './system-proxy.mjs';

vi.mock('../programs/system.ts', () => ({ outputOf: vi.fn() }));

const way = (settings: Record<string, string>, url: string) =>
  fromVariables(settings)?.(new URL(url))?.href ?? 'direct';

it('follows the environment, where a variable in small letters counts first', async () => {
  const env = {
    HTTP_PROXY: 'http://a:1',
    https_proxy: 'b:2',
    HTTPS_PROXY: 'c:3',
    NO_PROXY: 'home.cn, .lan.cn:81,8.8.*',
  };
  const proxyFor = followUserProxy(env, 'linux');
  const ways = {
    'http://example.com/': 'http://a:1/',
    'https://example.com/': 'http://b:2/',
    'http://home.cn/': 'direct',
    'http://nas.home.cn/': 'direct',
    'http://athome.cn/': 'http://a:1/',
    'http://nas.lan.cn:81/': 'direct',
    'http://nas.lan.cn:82/': 'http://a:1/',
    'http://8.8.4.4/': 'direct',
  };
  for (const [url, expected] of Object.entries(ways))
    expect((await proxyFor(new URL(url)))?.href ?? 'direct', url).toBe(expected);
  for (const near of [
    'localhost',
    '127.0.0.1',
    '192.168.1.9:11434',
    '[fe80::1]',
    '[::ffff:10.0.0.1]',
    'nas',
    'nas.local',
  ])
    expect(await proxyFor(new URL(`http://${near}`)), near).toBeNull();
  expect(way({ ALL_PROXY: 'socks5://a:1' }, 'https://example.com/')).toBe('socks5://a:1');
  expect(way({ ALL_PROXY: 'http://a:1', NO_PROXY: '*' }, 'https://example.com/')).toBe('direct');
  // As people write it.
  for (const address of ['127.0.0.1:7890', '"http://127.0.0.1:7890" ', 'https://127.0.0.1:7890'])
    expect(way({ HTTPS_PROXY: address }, 'https://example.com/'), address).toBe('http://127.0.0.1:7890/');
});

const windows = (enabled: number, server: string) =>
  fromWindows(
    [
      String.raw`HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Internet Settings`,
      `    ProxyEnable    REG_DWORD    0x${enabled}`,
      `    ProxyServer    REG_SZ    ${server}`,
      '    ProxyOverride    REG_SZ    *.cn;<local>',
    ].join('\r\n'),
  );
const mac = (isOn: number, kind: string) =>
  fromMac(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.cn
    1 : 169.254/16
  }
  HTTPEnable : 0
  ${kind}Enable : ${isOn}
  ${kind}Port : 7890
  ${kind}Proxy : 127.0.0.1
}`);
const gnome = (mode: string, kind: string) =>
  fromGnome(`org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '*.cn']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http enabled false
org.gnome.system.proxy.${kind} host '127.0.0.1'
org.gnome.system.proxy.${kind} port 7890`);

it.each<[string, Record<string, string>, string, string]>([
  ['one for all on Windows', windows(1, '127.0.0.1:7890'), 'http://127.0.0.1:7890/', 'http://127.0.0.1:7890/'],
  ['a list on Windows', windows(1, 'http=a:1;https=b:2;socks=c:3'), 'http://a:1/', 'http://b:2/'],
  ['SOCKS alone on Windows', windows(1, 'socks=127.0.0.1:1080'), 'socks5://127.0.0.1:1080', 'socks5://127.0.0.1:1080'],
  ['switched off on Windows', windows(0, '127.0.0.1:7890'), 'direct', 'direct'],
  ['none on Windows', fromWindows(''), 'direct', 'direct'],
  ['on a Mac', mac(1, 'HTTPS'), 'direct', 'http://127.0.0.1:7890/'],
  ['SOCKS on a Mac', mac(1, 'SOCKS'), 'socks5://127.0.0.1:7890', 'socks5://127.0.0.1:7890'],
  ['switched off on a Mac', mac(0, 'HTTPS'), 'direct', 'direct'],
  ['on GNOME', gnome('manual', 'http'), 'http://127.0.0.1:7890/', 'direct'],
  ['SOCKS on GNOME', gnome('manual', 'socks'), 'socks5://127.0.0.1:7890', 'socks5://127.0.0.1:7890'],
  ['switched off on GNOME', gnome('none', 'https'), 'direct', 'direct'],
])("follows the system's settings: %s", (_, settings, http, https) => {
  expect([way(settings, 'http://example.com/'), way(settings, 'https://example.com/')]).toEqual([http, https]);
  expect(way(settings, 'https://baidu.cn/')).toBe('direct');
});

it("follows the system's settings while the server runs, and the first proxy that a script names", async () => {
  const host = http.createServer((_, reply) => reply.end('return isNear ? "DIRECT" : "HTTPS a.cn:444; PROXY b.cn:80"'));
  await once(host.listen(0, '127.0.0.1'), 'listening');
  vi.useFakeTimers({ toFake: ['performance'] });
  const proxyFor = followUserProxy({}, 'linux');
  const proxy = async () => (await proxyFor(new URL('https://example.com')))?.href;
  vi.mocked(outputOf).mockResolvedValue("org.gnome.system.proxy mode 'none'");
  expect(await proxy()).toBeUndefined();

  const address = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  vi.mocked(outputOf).mockResolvedValue(
    `org.gnome.system.proxy autoconfig-url '${address}'\norg.gnome.system.proxy mode 'auto'`,
  );
  vi.advanceTimersByTime(5000);
  await expect.poll(proxy).toBe('https://a.cn:444/');
  vi.useRealTimers();
  host.close();
});
