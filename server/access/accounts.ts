/** Tells other people's accounts on this computer from the user's own: their connections come from here as well. */
import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { userInfo } from 'node:os';
import { inSystem32, outputOf } from '../programs/system.ts';
import { isFromHere, plainAddress } from './network.ts';

type Connection = Pick<Socket, 'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'>;

/** How long it counts as known who is logged in. */
const KNOWN_MS = 10_000;

const strangers = new WeakMap<object, Promise<boolean> | boolean>();

/** Finds out once for each connection whether another person's account has opened it. */
export async function noteAccount(socket: Socket) {
  if (!strangers.has(socket)) strangers.set(socket, isFromHere(socket) && isStrangers(socket));
  strangers.set(socket, await strangers.get(socket)!);
}

/** Whether another person's account on this computer has opened the connection, as far as the system tells. */
export const isFromOtherAccount = (socket: Socket) => strangers.get(socket) === true;

async function isStrangers(connection: Connection): Promise<boolean> {
  if (process.platform === 'linux') return isStrangersOnLinux(connection);
  if (!(await isSomebodyElseHere())) return false;
  return process.platform === 'win32' ? isStrangersOnWindows(connection) : isStrangersOnMac(connection);
}

let isKnown: Promise<boolean> = Promise.resolve(false);
let until = 0;

/** Whether anybody else is logged in. Where nobody is, connections needn't be looked up, which takes a while. */
function isSomebodyElseHere(): Promise<boolean> {
  if (performance.now() >= until) {
    until = performance.now() + KNOWN_MS;
    isKnown = process.platform === 'win32' ? desktops().then((all) => all > 1) : isAnybodyBeside(userInfo().username);
  }
  return isKnown;
}

const isAnybodyBeside = async (own: string) =>
  (await outputOf('/usr/bin/users')).split(/\s+/).some((name) => name && name !== own && name !== 'root');

/** The accounts of people. Those below belong to the system's services, and so do some above. */
const isOrdinary = (id: number) => id >= 1000 && !(id >= 61_184 && id <= 65_535);

/** Linux lists all connections with their owners. The other end's line has this end as its remote address. */
async function isStrangersOnLinux({ remoteAddress, remotePort, localAddress, localPort }: Connection) {
  const own = process.getuid!();
  // A service belongs to nobody here, and its user to none of these accounts.
  if (!isOrdinary(own)) return false;
  const ends = [inHex(remoteAddress, remotePort), inHex(localAddress, localPort)];
  const line = new RegExp(String.raw`^ *\d+: \w*${ends.join(String.raw` \w*`)} (?:\S+ +){4}(\d+)`, 'm');
  const owner = Number(line.exec(await listOnLinux())?.[1] ?? own);
  return owner !== own && isOrdinary(owner);
}

const listOnLinux = shared(async () => {
  const lists = ['/proc/net/tcp', '/proc/net/tcp6'].map((list) => readFile(list, 'latin1').catch(() => ''));
  return (await Promise.all(lists)).join('');
});

/**
 * Has those who ask at the same time share a reading, which begins after they have asked. Many connections may come at
 * once, and where the computer has many, each reading takes time and memory.
 */
function shared(read: () => Promise<string>): () => Promise<string> {
  let last = Promise.resolve('');
  let next: Promise<string> | undefined;
  return () =>
    (next ??= last.then(() => {
      next = undefined;
      return (last = read());
    }));
}

/** An end as Linux lists it. An IPv4 address within an IPv6 one ends in the same way; others are told by their port. */
function inHex(address?: string, port = 0): string {
  const bytes = plainAddress(address).split('.').map(Number).reverse();
  const host = bytes.length === 4 ? Buffer.from(bytes).toString('hex') : '';
  return `${host}:${port.toString(16).padStart(4, '0')}`.toUpperCase();
}

/** On a Mac, everybody sees the connections of their own programs only. */
async function isStrangersOnMac(connection: Connection) {
  const { remoteAddress, remotePort, localAddress, localPort } = connection;
  const ends = [urlEnd(remoteAddress, remotePort), urlEnd(localAddress, localPort)];
  const own = await outputOf('/usr/sbin/lsof', '-nP', `-iTCP:${remotePort}`, '-Fn');
  // At least this server's end is there, if the program works.
  return own.includes(ends.toReversed().join('->')) && !own.includes(ends.join('->'));
}

const urlEnd = (address?: string, port?: number) => {
  const plain = plainAddress(address);
  return `${plain.includes(':') ? `[${plain}]` : plain}:${port}`;
};

/** On Windows, each person's programs run in a session of their own, and the system's in the first. */
async function isStrangersOnWindows({ remoteAddress, remotePort, localAddress, localPort }: Connection) {
  const ends = [urlEnd(remoteAddress, remotePort), urlEnd(localAddress, localPort)];
  const connections = await outputOf(inSystem32('netstat.exe'), '-ano', '-p', 'TCP');
  const found = connections.split('\n').map((line) => line.trim().split(/\s+/));
  const pid = found.find(([, from, to]) => from === ends[0] && to === ends[1])?.at(-1);
  const [session, own] = await Promise.all([sessionsOf(`PID eq ${pid}`), sessionsOf(`PID eq ${process.pid}`)]);
  return session.length > 0 && own.length > 0 && session[0] !== '0' && session[0] !== own[0];
}

const desktops = async () => new Set(await sessionsOf('IMAGENAME eq explorer.exe')).size;

/** The sessions of the programs that a filter finds. */
const sessionsOf = async (filter: string): Promise<string[]> =>
  [
    ...(await outputOf(inSystem32('tasklist.exe'), '/FI', filter, '/FO', 'CSV', '/NH')).matchAll(
      /^"[^"]*","\d+","[^"]*","(\d+)"/gm,
    ),
  ].map(([, session]) => session!);
