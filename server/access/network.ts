import type { Socket } from 'node:net';
import { networkInterfaces } from 'node:os';

/** The names of network interfaces of containers and virtual machines, which other devices can't reach. */
const VIRTUAL = /docker|^br-|^veth|virbr|vmnet|vmware|vbox|virtualbox|vethernet|vmenet|parallels/i;

const isWildcard = (host: string) => host === '0.0.0.0' || host === '::';

/** An address as browsers write it: sockets add a prefix to an IPv4 address that reached them over IPv6, and a scope. */
export const plainAddress = (address = '') => address.replace(/^::ffff:|%.*$/gi, '');

/** Whether a host leads to this computer alone. */
export const isLoopback = (host: string) => /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|::1?)$/i.test(host);

/** Whether a socket's remote address belongs to this computer. */
function isOwnAddress(address: string): boolean {
  const plain = plainAddress(address);
  return (
    isLoopback(plain) || Object.values(networkInterfaces()).some((own) => own?.some((each) => each.address === plain))
  );
}

/** Whether a connection comes from the computer that runs the server, by any of its addresses. */
export const isFromHere = ({ remoteAddress, localAddress }: Pick<Socket, 'remoteAddress' | 'localAddress'>): boolean =>
  Boolean(remoteAddress && (/^(::1$|(::ffff:)?127\.)/i.test(remoteAddress) || remoteAddress === localAddress));

/**
 * Whether a connection leads to this very server, whose address a provider or a web page could name to reach the user's
 * data. The URL doesn't tell: an address has many spellings, and DNS can change its answer.
 */
export const isOwnServer = (
  { remotePort, remoteAddress = '' }: Pick<Socket, 'remotePort' | 'remoteAddress'>,
  ownPorts: readonly number[],
): boolean => ownPorts.some((port) => port === remotePort) && isOwnAddress(remoteAddress);

/** This computer's addresses, without those that browsers can't open: the link-local ones of IPv6, which have a scope. */
export const ownAddresses = () =>
  Object.values(networkInterfaces()).flatMap((own = []) =>
    own.filter((each) => !each.scopeid).map(({ address }) => address),
  );

type Scheme = 'http' | 'https';

export function urlOf(host: string, port: number, scheme: Scheme = 'http'): string {
  const name = plainAddress(host);
  return `${scheme}://${name.includes(':') ? `[${name}]` : name}:${port}`;
}

/** The URL, for a browser on this computer, of a server that listens on `host`. */
export const localUrl = (host: string, port: number) => urlOf(isWildcard(host) ? '127.0.0.1' : host, port);

/** The URLs for other devices of a server that listens on `host`; none when that is loopback. */
export function networkUrls(host: string, port: number, scheme?: Scheme): string[] {
  if (/^(127\.|::1$|localhost$)/.test(host)) return [];
  if (!isWildcard(host)) return [urlOf(host, port, scheme)];
  return networkAddresses().map(({ ip }) => urlOf(ip, port, scheme));
}

/** The names of network interfaces that mostly lead to Wi-Fi or a cable, and of those that lead into a VPN. */
const WIRED_OR_WIFI = /^(?:en|eth|wl|wi-?fi|以太网|无线)/i;
const VPN =
  /^(?:utun|tun|tap|ppp|wg|ipsec|zt|bridge)\d*|vpn|tailscale|zerotier|hamachi|wireguard|wintun|clash|mihomo|sing-?box/i;

/**
 * This computer's IPv4 addresses in its networks, each with the name of its network interface. Those that a phone beside
 * it most likely reaches come first.
 */
export const networkAddresses = (): { label: string; ip: string }[] =>
  Object.entries(networkInterfaces())
    .filter(([label]) => !VIRTUAL.test(label))
    .flatMap(([label, own = []]) => own.map((each) => ({ ...each, label, ip: each.address })))
    .filter(({ family, internal, ip }) => family === 'IPv4' && !internal && !NOWHERE.test(ip))
    .map(({ label, ip, mac }) => {
      // Only a device has an address of its own there.
      const isVpn = VPN.test(label) || mac === '00:00:00:00:00:00';
      return { label, ip, place: isVpn ? 2 : WIRED_OR_WIFI.test(label) ? 0 : 1 };
    })
    .sort((a, b) => a.place - b.place)
    .map(({ label, ip }) => ({ label, ip }));

/** Addresses that no other device reaches: of an interface without a network, and of proxies that act as one. */
const NOWHERE = /^(?:169\.254|198\.1[89])\./;
