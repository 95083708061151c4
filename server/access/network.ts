import type { Socket } from 'node:net';
import { networkInterfaces } from 'node:os';

/** The names of network interfaces of containers and virtual machines, which other devices can't reach. */
const VIRTUAL = /docker|^br-|^veth|virbr|vmnet|vmware|vbox|virtualbox|vethernet/i;

const isWildcard = (host: string) => host === '0.0.0.0' || host === '::';

/** Whether a socket's remote address belongs to this computer. */
function isOwnAddress(address: string): boolean {
  const plain = address.replace(/^::ffff:|%.*$/gi, '');
  return (
    plain.startsWith('127.') ||
    Object.values(networkInterfaces()).some((own) => own?.some((each) => each.address === plain))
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
  // Sockets write an IPv4 address that reached them over IPv6 with this prefix.
  const name = host.replace(/^::ffff:/i, '');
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

/** This computer's IPv4 addresses in its networks, each with the name of its network interface. */
export const networkAddresses = (): { label: string; ip: string }[] =>
  Object.entries(networkInterfaces())
    .filter(([label]) => !VIRTUAL.test(label))
    .flatMap(([label, own = []]) => own.map((each) => ({ ...each, label, ip: each.address })))
    // 169.254 is link-local: the computer has no network on that interface.
    .filter(({ family, internal, ip }) => family === 'IPv4' && !internal && !ip.startsWith('169.254.'))
    .map(({ label, ip }) => ({ label, ip }));
