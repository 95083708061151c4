import { networkInterfaces } from 'node:os';

/** Networks inside this computer, for containers and virtual machines. No other device is in them. */
const INSIDE = /docker|^br-|^veth|virbr|vmnet|vmware|vbox|virtualbox|vethernet/i;

const isEverywhere = (host: string) => host === '0.0.0.0' || host === '::';

/** Whether an address, as a socket names it, is one of this computer's. */
export function isOwnAddress(address: string): boolean {
  const plain = address.replace(/^::ffff:|%.*$/gi, '');
  return (
    plain.startsWith('127.') ||
    Object.values(networkInterfaces()).some((own) => own?.some((each) => each.address === plain))
  );
}

export const urlOf = (name: string, port: number) => `http://${name.includes(':') ? `[${name}]` : name}:${port}`;

/** Where the browser of this computer finds a server that listens on `host`. */
export const localUrl = (host: string, port: number) => urlOf(isEverywhere(host) ? '127.0.0.1' : host, port);

/** Where other devices find it; empty when they can't. */
export function networkUrls(host: string, port: number): string[] {
  if (/^(127\.|::1$|localhost$)/.test(host)) return [];
  if (!isEverywhere(host)) return [urlOf(host, port)];
  return (
    Object.entries(networkInterfaces())
      .filter(([name]) => !INSIDE.test(name))
      .flatMap(([, addresses = []]) => addresses)
      // Addresses in 169.254 are what a device gives itself when it has no network.
      .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'))
      .map(({ address }) => urlOf(address, port))
  );
}
