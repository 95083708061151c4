/*
 * Checks that proxy settings as a desktop stores or prints them come out as the right proxy. The
 * first test goes the whole way, from a settings file in a temporary folder to the answer of
 * `followUserProxy` for four addresses. The second gives `fromMac` a text directly.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { followUserProxy } from './proxies.ts';
import { fromMac } from './system-proxy.mjs';

it.skipIf(process.platform === 'win32')("follows KDE's settings, less what NO_PROXY names", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ostrel-kde-'));
  const settings = '[Proxy Settings]\nNoProxyFor=.cn\nProxyType=1\nhttpProxy=\nsocksProxy=socks://127.0.0.1 7891\n';
  writeFileSync(join(folder, 'kioslaverc'), `${settings}httpsProxy=http://127.0.0.1 7890\n`);
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE');
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const proxyFor = followUserProxy({ NO_PROXY: 'example.org' }, 'linux');
  const ways = {
    'https://example.com/': 'http://127.0.0.1:7890/',
    'http://example.com/': 'socks5://127.0.0.1:7891',
    'https://baidu.cn/': undefined,
    'https://example.org/': undefined,
  };
  for (const [url, expected] of Object.entries(ways)) expect((await proxyFor(new URL(url)))?.href, url).toBe(expected);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it('leaves out what a Mac has set for single network interfaces', () => {
  const elsewhere = 'HTTPSEnable : 1\n HTTPSPort : 7890\n HTTPSProxy : 127.0.0.1';
  const printed = `<dictionary> {\n FTPPassive : 1\n __SCOPED__ : <dictionary> {\n en5 : <dictionary> {\n ${elsewhere}\n}\n}\n}`;
  expect(fromMac(printed).https_proxy).toBe('');
});
