import type { Socket } from 'node:net';
import { networkInterfaces } from 'node:os';

/**
 * The network interfaces of containers and virtual machines, which other devices can't reach, by name and hardware address.
 * On Windows, VirtualBox's may be called like a cable's, and Hyper-V's may have taken over the real one with its address.
 */
const VIRTUAL =
  /docker|^br-|^veth(?!ernet)|virbr|vmnet|vmware|vbox|virtualbox|^vethernet.* 00:15:5d|vmenet|parallels| 0a:00:27/i;
/** Those of VPNs, and of Wi-Fi and cable. */
const VPN =
  /^(?:utun|tun|tap|ppp|wg|ipsec|zt|bridge)|vpn|tailscale|zerotier|hamachi|wireguard|wintun|clash|mihomo|sing-?box/i;
const WIFI_OR_CABLE = /^(?:en|eth|wl|wi-?fi|以太网|无线)/i;

/** Addresses that no other device reaches: of an interface without a network, and of proxies that act as one. */
const UNREACHABLE = /^(?:169\.254|198\.1[89])\./;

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

/** A host with its port, as URLs and the system's programs write it. */
export function withPort(host?: string, port?: number): string {
  const name = plainAddress(host);
  return `${name.includes(':') ? `[${name}]` : name}:${port}`;
}

export const urlOf = (host: string, port: number, scheme: Scheme = 'http') => `${scheme}://${withPort(host, port)}`;

/** The URL, for a browser on this computer, of a server that listens on `host`. */
export const localUrl = (host: string, port: number) => urlOf(isWildcard(host) ? '127.0.0.1' : host, port);

/** The URLs for other devices of a server that listens on `host`; none when that is loopback. */
export function networkUrls(host: string, port: number, scheme?: Scheme): string[] {
  if (/^(127\.|::1$|localhost$)/.test(host)) return [];
  if (!isWildcard(host)) return [urlOf(host, port, scheme)];
  return networkAddresses().map(({ ip }) => urlOf(ip, port, scheme));
}

/**
 * This computer's IPv4 addresses in its networks, each with the name of its network interface. Those that a phone beside
 * it most likely reaches come first.
 */
export const networkAddresses = (): { label: string; ip: string }[] =>
  Object.entries(networkInterfaces())
    .filter(([label, own]) => !VIRTUAL.test(`${label} ${own?.[0]?.mac}`))
    .flatMap(([label, own = []]) => own.map((each) => ({ ...each, label })))
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !UNREACHABLE.test(address))
    .sort((a, b) => distance(a.label, a.mac) - distance(b.label, b.mac))
    .map(({ label, address }) => ({ label, ip: address }));

/** How far a network interface is from a phone beside this computer: Wi-Fi and cable, unknown ones, VPNs. */
function distance(label: string, mac: string): number {
  // Only programs build interfaces without a hardware address, or with one of their own.
  if (VPN.test(label) || /^00:(?:00:00|ff)/.test(mac)) return 2;
  return WIFI_OR_CABLE.test(label) ? 0 : 1;
}
