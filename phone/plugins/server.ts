import { spawn, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { OstrelNodePlugin } from '../../client/platform/phone/shell.ts';
import { APP_FOLDERS } from '../../common/protocol/server.ts';
import { ROOT } from '../../scripts/project.mjs';
import { SERVER } from '../../scripts/run.mjs';

/** One life of the server, from its start on. */
interface Life {
  process?: ChildProcess;
  /** 0 until it answers. */
  port: number;
}

/** Where the server finds the app. */
interface Places {
  /** The app's own folder. */
  app: string;
  workspace: string;
  /** The origin of the app's page. */
  origin: string;
}

/**
 * The server that runs inside the app: our own, in a process of its own. `delay` tells how many milliseconds it takes to
 * come, or null if it never does.
 */
export function embeddedServer(places: Places, delay: () => number | null) {
  let life: Life | null = null;
  let lastError = '';

  async function live(own: Life) {
    const ms = delay();
    if (ms === null) return;
    await wait(ms);
    // It may have been killed meanwhile.
    if (life !== own) return;
    own.process = spawn(process.execPath, SERVER, {
      cwd: ROOT,
      env: environment(places),
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    own.process.once('exit', (code, signal) => {
      if (life === own) end(`The server has ended: ${signal ?? code}`);
    });
    // It says where it listens as soon as it does.
    for await (const text of own.process.stdout!.setEncoding('utf8'))
      own.port = Number(/http:\/\/127\.0\.0\.1:(\d+)/.exec(text)?.[1] ?? own.port);
  }

  function end(reason: string) {
    life?.process?.kill('SIGKILL');
    life = null;
    lastError = reason;
  }
  process.once('exit', () => end(''));

  const plugin: OstrelNodePlugin = {
    async start() {
      if (life) return;
      lastError = '';
      life = { port: 0 };
      live(life).catch((error: Error) => end(error.message));
    },
    async status() {
      const port = life?.port ?? 0;
      return { ready: port > 0, port, started: life !== null, lastError };
    },
  };
  return { plugin, kill: () => end('The server was killed') };
}

const environment = ({ app, workspace, origin }: Places) => ({
  ...process.env,
  OSTREL_PORT: '0',
  OSTREL_HTTPS_PORT: '0',
  OSTREL_HOST: '127.0.0.1',
  OSTREL_DATA_DIR: join(app, APP_FOLDERS.server),
  OSTREL_MODS_DIR: join(app, APP_FOLDERS.mods),
  OSTREL_WORKSPACE: workspace,
  OSTREL_APP_ORIGIN: origin,
  OSTREL_EDITION: 'apk',
});
