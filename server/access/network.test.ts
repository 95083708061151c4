/*
 * Checks which addresses `networkAddresses` keeps and in what order, with made-up interface tables
 * in place of this machine's. Each row holds a name, a table and the expected addresses.
 */
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { expect, test, vi } from 'vitest';
import { networkAddresses } from './network.ts';

// Vitest hoists this above the imports, so `network.ts` gets the mock too. The rest of the module
// stays real.
vi.mock('node:os', async (original) => ({ ...(await original<object>()), networkInterfaces: vi.fn() }));

const at = (address: string, more: Partial<NetworkInterfaceInfo> = {}) => [
  { address, family: 'IPv4', internal: false, mac: 'a0:b1:c2:d3:e4:f5', ...more } as NetworkInterfaceInfo,
];
const WITHOUT_DEVICE = { mac: '00:00:00:00:00:00' };

test.for<[string, NodeJS.Dict<NetworkInterfaceInfo[]>, string[]]>([
  [
    'a Mac',
    {
      lo0: at('127.0.0.1', { internal: true }),
      utun3: at('198.18.0.1'),
      utun4: at('100.64.0.7'),
      en0: at('192.168.1.5'),
    },
    ['192.168.1.5', '100.64.0.7'],
  ],
  [
    'Windows',
    {
      'Radmin VPN': at('26.3.4.5'),
      Meta: at('10.9.0.2', WITHOUT_DEVICE),
      'vEthernet (WSL)': at('172.20.0.1', { mac: '00:15:5d:01:02:03' }),
      '以太网 2': at('192.168.56.1', { mac: '0a:00:27:00:00:0c' }),
      '以太网 3': at('10.8.0.6', { mac: '00:ff:a1:b2:c3:d4' }),
      '本地连接* 10': at('192.168.137.1'),
      WLAN: at('192.168.1.5'),
      以太网: at('169.254.7.7'),
    },
    ['192.168.1.5', '192.168.137.1', '26.3.4.5', '10.9.0.2', '10.8.0.6'],
  ],
  ['Windows with Hyper-V on its cable', { 'vEthernet (外部)': at('192.168.1.5') }, ['192.168.1.5']],
  [
    'Linux',
    { tailscale0: at('100.99.1.2'), docker0: at('172.17.0.1'), wlp3s0: at('10.0.0.8') },
    ['10.0.0.8', '100.99.1.2'],
  ],
])('names the address first that phones reach: %s', ([, interfaces, expected]) => {
  vi.mocked(networkInterfaces).mockReturnValue(interfaces);
  expect(networkAddresses().map(({ ip }) => ip)).toEqual(expected);
});
