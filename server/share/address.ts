import { BlockList, isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isOwnServer } from '../access/network.ts';
import { Refused } from '../http.ts';

export interface ShareAddress {
  host: string;
  port: number;
}

/** The ranges of home and company networks, and of the networks that VPN programs put up between the user's devices. */
const PRIVATE: [network: string, prefix: number][] = [
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['100.64.0.0', 10],
];

/**
 * Reads the address that the user has typed, such as `192.168.1.5:3999`. Refuses all that can't be another device in
 * the same network: the password goes there, and the reply into this device's data.
 */
export function readShareAddress(typed: string, ownPorts: readonly number[]): ShareAddress {
  const [, host = '', digits] = /^\s*([\d.]+):(\d{1,5})\s*$/.exec(typed) ?? [];
  const port = Number(digits);
  if (!isIPv4(host) || !(port >= 1 && port <= 65535)) {
    throw refuse('对方 IP 要写成 192.168.1.5 这样，端口是 1–65535 的数字，都照对方弹窗里的填。');
  }
  if (isOwnServer({ remoteAddress: host, remotePort: port }, ownPorts)) {
    throw refuse('这是本机自己的地址。请填对方设备弹窗里的 IP 和端口。');
  }
  if (!localNetworks().check(host)) {
    throw refuse(`${host} 不在局域网里。请填对方设备弹窗里的 IP，并让两台设备连到同一个网络。`);
  }
  return { host, port };
}

/**
 * The networks in which other devices may be: private ones, and this computer's own, since some use addresses outside
 * the private ranges.
 */
function localNetworks(): BlockList {
  const networks = new BlockList();
  for (const [network, prefix] of PRIVATE) networks.addSubnet(network, prefix);
  for (const { address, cidr, family, internal } of Object.values(networkInterfaces()).flatMap((own = []) => own)) {
    if (family === 'IPv4' && !internal && cidr) networks.addSubnet(address, Number(cidr.split('/')[1]));
  }
  return networks;
}

const refuse = (message: string) => new Refused(400, 'BAD_ADDRESS', message);
