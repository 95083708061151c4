/** Keeps the other people out who have an account on this computer: their connections look like the user's own. */
import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { isFromHere, plainAddress } from './network.ts';

/** The accounts of people. Those below belong to the system's services, those at the end to nobody. */
const isOrdinary = (id: number) => id >= 1000 && !(id >= 65_533 && id <= 65_535);

const owners = new WeakMap<object, Promise<boolean> | boolean>();

/** Finds out whose account a connection comes from, once for each. */
export async function noteAccount(socket: Socket) {
  if (!owners.has(socket)) owners.set(socket, isFromHere(socket) && isOther(socket));
  owners.set(socket, await owners.get(socket)!);
}

/** Whether another person's account on this computer has opened the connection, as far as the system tells. */
export const isFromOtherAccount = (socket: Socket) => owners.get(socket) === true;

async function isOther(socket: Socket): Promise<boolean> {
  const own = process.getuid?.() ?? 0;
  const owner = process.platform === 'linux' && isOrdinary(own) ? await ownerOnLinux(socket) : undefined;
  return owner !== undefined && isOrdinary(owner) && owner !== own;
}

/** Linux lists all connections. The other end's line has this end as its remote address. */
async function ownerOnLinux({ remoteAddress, remotePort, localAddress, localPort }: Socket) {
  const line = new RegExp(
    String.raw`^ *\d+: \w*${inHex(remoteAddress)}:${portInHex(remotePort)} \w*${inHex(localAddress)}:${portInHex(localPort)} (?:\S+ +){4}(\d+)`,
    'm',
  );
  for (const list of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const found = line.exec(await readFile(list, 'latin1').catch(() => ''));
    if (found) return Number(found[1]);
  }
  return undefined;
}

/** The end of an address as Linux lists it, which is the same for an IPv4 address within an IPv6 one. */
function inHex(address?: string): string {
  const bytes = plainAddress(address).split('.').map(Number).reverse();
  return bytes.length === 4 ? Buffer.from(bytes).toString('hex').toUpperCase() : '';
}

const portInHex = (port = 0) => port.toString(16).toUpperCase().padStart(4, '0');
