/** Tells other people's accounts on this computer from the user's own: their connections come from here as well. */
import { readdir, readFile, stat } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { userInfo } from 'node:os';
import { setImmediate } from 'node:timers/promises';
import { inSystem32, outputOf } from '../programs/system.ts';
import { isFromHere, plainAddress, withPort } from './network.ts';

type Ends = Pick<Socket, 'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'>;
type Connection = Ends & Pick<Socket, 'pause' | 'resume'>;

/** How long it counts as known who is logged in. */
const KNOWN_MS = 10_000;

/** Returns what tells whether another person's account has opened a connection, as far as the system knows. */
export function openAccounts(): (connection: Connection) => Promise<boolean> {
  const answers = new WeakMap<Connection, Promise<boolean>>();
  let isAnotherIn = Promise.resolve(false);
  let knownUntil = 0;

  async function isFromAnother(connection: Ends): Promise<boolean> {
    if (process.platform === 'linux') return isFromAnotherOnLinux(connection);
    // Elsewhere it takes a while to look up a connection, and mostly there is nobody else.
    if (performance.now() >= knownUntil) {
      knownUntil = performance.now() + KNOWN_MS;
      isAnotherIn = process.platform === 'win32' ? isAnotherInOnWindows() : isAnotherInOnMac();
    }
    if (!(await isAnotherIn)) return false;
    return process.platform === 'win32' ? isFromAnotherOnWindows(connection) : isFromAnotherOnMac(connection);
  }

  async function find(connection: Connection): Promise<boolean> {
    if (!isFromHere(connection)) return false;
    // A browser that is closing hangs up at once, and with the connection, what it saves last would be lost. So the
    // connection stands still, once Node has dealt with what has come.
    await setImmediate();
    connection.pause();
    try {
      return await isFromAnother(connection);
    } finally {
      connection.resume();
    }
  }

  return (connection) => {
    const answer = answers.get(connection) ?? find(connection);
    answers.set(connection, answer);
    return answer;
  };
}

/** The accounts of people. Those below belong to the system's services, and so do some above. */
const isOrdinary = (id: number) => id >= 1000 && !(id >= 61_184 && id <= 65_535);

/** Linux lists all connections with their owners. The other end's line has this end as its remote address. */
async function isFromAnotherOnLinux({ remoteAddress, remotePort, localAddress, localPort }: Ends) {
  const own = process.getuid!();
  // A service belongs to nobody here, and its user to none of these accounts.
  if (!isOrdinary(own)) return false;
  const ends = [inHex(remoteAddress, remotePort), inHex(localAddress, localPort)];
  const line = new RegExp(String.raw`^ *\d+: \w*${ends.join(String.raw` \w*`)} (?:\S+ +){4}(\d+) +\d+ (\d+)`, 'm');
  const [, owner, file] = line.exec(await listOnLinux())?.map(Number) ?? [];
  const isAnother = (id: number) => id !== own && isOrdinary(id);
  // Whoever has hung up since is nobody's any more.
  return file ? isAnother(owner!) : (await ownersOnLinux()).some(isAnother);
}

/** The accounts whose programs run. */
const ownersOnLinux = shared(async () => {
  const programs = (await readdir('/proc')).filter((name) => Number(name));
  const folders = await Promise.allSettled(programs.map((id) => stat(`/proc/${id}`)));
  return folders.flatMap((found) => (found.status === 'fulfilled' ? found.value.uid : []));
});

const listOnLinux = shared(async () => {
  const lists = ['/proc/net/tcp', '/proc/net/tcp6'].map((list) => readFile(list, 'latin1').catch(() => ''));
  return (await Promise.all(lists)).join('');
});

/**
 * Has those who ask at the same time share a reading, which begins after they have asked. Many connections may come at
 * once, and where the computer has many, each reading takes time and memory.
 */
function shared<T>(read: () => Promise<T>): () => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  let next: Promise<T> | undefined;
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

async function isAnotherInOnMac() {
  const own = userInfo().username;
  return (await outputOf('/usr/bin/users')).split(/\s+/).some((name) => name && name !== own && name !== 'root');
}

/** On a Mac, everybody sees the connections of their own programs only. */
async function isFromAnotherOnMac({ remoteAddress, remotePort, localAddress, localPort }: Ends) {
  const there = withPort(remoteAddress, remotePort);
  const here = withPort(localAddress, localPort);
  const own = await outputOf('/usr/sbin/lsof', '-nP', `-iTCP:${remotePort}`, '-Fn');
  // At least this server's end is there, if the program works.
  return own.includes(`${here}->${there}`) && !own.includes(`${there}->${here}`);
}

/** On Windows, each person's programs run in a session of their own, and the system's in the first. */
async function isFromAnotherOnWindows({ remoteAddress, remotePort, localAddress, localPort }: Ends) {
  const there = withPort(remoteAddress, remotePort);
  const here = withPort(localAddress, localPort);
  const connections = await outputOf(inSystem32('netstat.exe'), '-ano', '-p', 'TCP');
  const columns = connections.split('\n').map((line) => line.trim().split(/\s+/));
  const pid = columns.find(([, from, to]) => from === there && to === here)?.at(-1);
  const [[session], [own]] = await Promise.all([sessionsOf(`PID eq ${pid}`), sessionsOf(`PID eq ${process.pid}`)]);
  // A server that runs as a service is in the system's session, and its user never there.
  return Boolean(session && own) && session !== '0' && own !== '0' && session !== own;
}

/** Windows keeps the settings of everybody open who is logged in. To list their programs would take a second. */
async function isAnotherInOnWindows() {
  const open = await outputOf(inSystem32('reg.exe'), 'query', 'HKU');
  return (open.match(/\\S-1-(?:5-21|12-1)-[\d-]+$/gm) ?? []).length > 1;
}

/** The sessions of the programs that a filter finds. */
async function sessionsOf(filter: string): Promise<string[]> {
  const programs = await outputOf(inSystem32('tasklist.exe'), '/FI', filter, '/FO', 'CSV', '/NH');
  return [...programs.matchAll(/^"[^"]*","\d+","[^"]*","(\d+)"/gm)].map(([, session]) => session!);
}
