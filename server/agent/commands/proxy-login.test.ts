import { beforeEach, expect, test, vi } from 'vitest';
import { withoutProxyPassword } from './proxy-login.ts';

const HIDDEN = '[已隐藏]';

beforeEach(() => void vi.unstubAllEnvs());

test.for([
  ['http://me:p%40ss-w0rd@proxy:8080', 'p@ss-w0rd'],
  ['me:p@ss-w0rd@proxy:8080', 'p%40ss-w0rd'],
  ['socks5h://me:p@ss-w0rd@proxy:1080', `Basic ${btoa('me:p@ss-w0rd')}`],
  ['http://me:密码一二三四@proxy:8080', encodeURIComponent('密码一二三四')],
  ['http://me:abc@proxy:8080', 'http://me:abc@proxy:8080/'],
] as const)('of the proxy %s, no password is left in %s', ([address, printed]) => {
  vi.stubEnv('https_proxy', address);
  const shown = withoutProxyPassword(`at ${address}: ${printed}, 12%`);
  expect(shown.split(HIDDEN)).toHaveLength(3);
  expect(shown).toMatch(/^at .*me:.*@proxy:\d+: .*, 12%$/);
});

test('nor is that of a proxy that only npm knows', () => {
  vi.stubEnv('npm_config_https_proxy', 'http://me:pa55word@proxy:8080');
  expect(withoutProxyPassword('http://me:pa55word@proxy:8080')).toBe(`http://me:${HIDDEN}@proxy:8080`);
});

test('what is no password stays', () => {
  for (const address of ['http://me:abc@proxy:8080', 'http://proxy:8080', 'http://me@proxy', '']) {
    vi.stubEnv('HTTP_PROXY', address);
    expect(withoutProxyPassword('abc me proxy')).toBe('abc me proxy');
  }
});
