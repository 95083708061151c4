import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ROOT } from '../scripts/project.mjs';
import { SERVER } from '../scripts/run.mjs';

/** Below the ports that the system gives to connections: there, one could take a port before its program does. */
const FIRST_PORT = 11_000;
/** Tests that run at the same time keep to ports of their own. */
const PORTS_EACH = 500;
const share = Number(process.env.VITEST_POOL_ID ?? 0) % 40;
let next = Math.floor(Math.random() * PORTS_EACH);

export async function freePort(): Promise<number> {
  for (let tries = 0; tries < PORTS_EACH; tries += 1) {
    next = (next + 1) % PORTS_EACH;
    const port = FIRST_PORT + share * PORTS_EACH + next;
    const probe = createServer();
    const isFree = await new Promise<boolean>((answer) => {
      probe.once('error', () => answer(false)).listen(port, () => answer(true));
    });
    await new Promise((closed) => probe.close(closed));
    if (isFree) return port;
  }
  throw new Error('no port is free');
}

/** One of our programs, in a process of its own. It has started when it answers at `address`. */
export function program(args: string[], env: Record<string, string>, address: string) {
  let child: ChildProcess | undefined;
  return {
    pid: () => child?.pid as number,
    async start() {
      const started = spawn(process.execPath, args, {
        cwd: ROOT,
        env: { ...process.env, ...env },
        stdio: ['ignore', 'ignore', 'inherit'],
      });
      child = started;
      while (started.exitCode === null) {
        const isReady = await fetch(address).then(
          (reply) => reply.ok,
          () => false,
        );
        if (isReady) return;
        await new Promise((wait) => setTimeout(wait, 25));
      }
      throw new Error('the program ended before it was ready');
    },
    /** Ends it without a clean shutdown. */
    async kill() {
      const ended = child;
      if (!ended || ended.exitCode !== null || ended.signalCode !== null) return;
      const exited = once(ended, 'exit');
      ended.kill('SIGKILL');
      await exited;
    },
  };
}

/**
 * Starts the real server in a process of its own. Its data directory stays when the process is killed.
 * `OSTREL_ADDRESSES` names fake providers, see `stand-ins.ts`.
 */
export async function serverProcess(env: Record<string, string> = {}) {
  // The persona goes by real paths, and the system's temporary folder may be a link.
  const dataDir = await mkdtemp(join(await realpath(tmpdir()), 'ostrel-test-'));
  const workspace = `${dataDir}-workspace`;
  const [port, httpsPort] = await Promise.all([freePort(), freePort()]);
  const url = `http://127.0.0.1:${port}`;
  const preload = env.OSTREL_ADDRESSES ? ['--import', './test/stand-ins.ts'] : [];
  const settings = {
    OSTREL_PORT: String(port),
    OSTREL_HTTPS_PORT: String(httpsPort),
    OSTREL_DATA_DIR: dataDir,
    OSTREL_WORKSPACE: workspace,
    ...env,
  };
  const server = program([...preload, ...SERVER], settings, `${url}/api/server-info`);

  await server.start();
  return {
    ...server,
    url,
    httpsPort,
    dataDir,
    /** The folder where the persona works when none is named. Made when it is needed. */
    workspace,
    /** Writes values, as another device would. */
    async write(data: Record<string, string>) {
      const headers = { 'content-type': 'application/json' };
      await fetch(`${url}/api/store`, { method: 'POST', headers, body: JSON.stringify({ data }) });
    },
    /** All values in the server's store. */
    async stored(): Promise<Record<string, string>> {
      return (await (await fetch(`${url}/api/store`)).json()).data;
    },
    async end() {
      await server.kill();
      for (const folder of [dataDir, workspace]) await rm(folder, { recursive: true, force: true });
    },
  };
}

export type ServerProcess = Awaited<ReturnType<typeof serverProcess>>;
