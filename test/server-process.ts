import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ROOT, SERVER } from '../scripts/setup.mjs';

export async function freePort(): Promise<number> {
  const probe = createServer();
  await new Promise<void>((listening) => probe.listen(0, '127.0.0.1', listening));
  const { port } = probe.address() as AddressInfo;
  await new Promise((closed) => probe.close(closed));
  return port;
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
  let child: ChildProcess | undefined;

  async function start() {
    const preload = env.OSTREL_ADDRESSES ? ['--import', './test/stand-ins.ts'] : [];
    const started = spawn(process.execPath, [...preload, ...SERVER], {
      cwd: ROOT,
      env: {
        ...process.env,
        OSTREL_PORT: String(port),
        OSTREL_HTTPS_PORT: String(httpsPort),
        OSTREL_DATA_DIR: dataDir,
        OSTREL_WORKSPACE: workspace,
        ...env,
      },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    child = started;
    while (started.exitCode === null) {
      const info = await fetch(`${url}/api/server-info`).then(
        (reply) => reply.json(),
        () => null,
      );
      if (info?.ok) return;
      await new Promise((wait) => setTimeout(wait, 25));
    }
    throw new Error('the server ended before it was ready');
  }

  /** Ends the server without a clean shutdown. */
  async function kill() {
    const ended = child;
    if (!ended || ended.exitCode !== null || ended.signalCode !== null) return;
    const exited = new Promise((exit) => ended.once('exit', exit));
    ended.kill('SIGKILL');
    await exited;
  }

  await start();
  return {
    url,
    httpsPort,
    dataDir,
    /** The folder where the persona works when none is named. Made when it is needed. */
    workspace,
    pid: () => child?.pid as number,
    start,
    kill,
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
      await kill();
      for (const folder of [dataDir, workspace]) await rm(folder, { recursive: true, force: true });
    },
  };
}

export type ServerProcess = Awaited<ReturnType<typeof serverProcess>>;
