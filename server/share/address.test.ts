/*
 * Checks which typed addresses readShareAddress accepts as another device, and which sentence it
 * refuses the others with. The network interfaces are mocked, so the results don't depend on the
 * computer that runs the tests.
 */
import { expect, test, vi } from 'vitest';
import { readShareAddress } from './address.ts';

const OWN = '203.0.113.20';

vi.mock('node:os', () => ({
  networkInterfaces: () => ({
    lo: [{ address: '127.0.0.1', cidr: '127.0.0.1/8', family: 'IPv4', internal: true }],
    // Some companies use public addresses within their network.
    eth0: [{ address: OWN, cidr: `${OWN}/28`, family: 'IPv4', internal: false }],
  }),
}));

test.for<[string, string]>([
  ['192.168.1.5:0', '1–65535'],
  ['192.168.1.5:65536', '1–65535'],
  ['192.168.1.5', '照对方弹窗里的填'],
  ['192.168.1.5:3999/api/store', '照对方弹窗里的填'],
  ['https://192.168.1.5:3999', '照对方弹窗里的填'],
  ['user@192.168.1.5:3999', '照对方弹窗里的填'],
  ['router.lan:3999', '照对方弹窗里的填'],
  ['localhost:3999', '照对方弹窗里的填'],
  ['[::1]:3999', '照对方弹窗里的填'],
  ['0300.168.1.5:3999', '照对方弹窗里的填'],
  ['3232235781:3999', '照对方弹窗里的填'],
  ['127.0.0.1:3998', '不在局域网里'],
  ['0.0.0.0:3998', '不在局域网里'],
  ['169.254.169.254:80', '不在局域网里'],
  ['172.32.0.1:3999', '不在局域网里'],
  ['203.0.113.7:3999', '不在局域网里'],
  ['8.8.8.8:3999', '不在局域网里'],
  ['127.0.0.1:3999', '本机自己的地址'],
  [`${OWN}:3999`, '本机自己的地址'],
])('%s is no address of another device', ([typed, sentence]) => {
  expect(() => readShareAddress(typed, [3999])).toThrow(sentence);
});

test.for(['10.0.0.7', '172.31.255.1', '192.168.1.5', '100.100.1.1', '203.0.113.21', OWN])('%s may be one', (host) =>
  expect(readShareAddress(` ${host}:80 `, [3999])).toEqual({ host, port: 80 }),
);
