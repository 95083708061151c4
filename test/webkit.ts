/*
 * Runs a WebKit browser for tests through three layers: a virtual screen, a WebDriver service on
 * that screen and one session in it. They start in this order because the service needs the
 * display number and the session needs a service that answers. Callers get commands bound to the
 * session, and end takes everything down.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { freePort } from './server-process.ts';

type Command = (method: 'GET' | 'POST' | 'DELETE', path: string, body?: object) => Promise<any>;

export interface WebKit {
  command: Command;
  end(): Promise<void>;
}

/**
 * Starts WebKit's own small browser on a screen of its own, led by WebDriver commands. A driver leads only one browser
 * at a time.
 */
export async function startWebKit(driver: string): Promise<WebKit> {
  // With -displayfd 1, Xvfb picks a free display and writes its number to stdout once it is ready:
  // "99" and a line break become ":99".
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [display] = await once(screen.stdout, 'data');
  const port = await freePort();
  const service = spawn(driver, [`--port=${port}`], {
    // Without a graphics card, its compositor would take most of the processors.
    env: { ...process.env, DISPLAY: `:${String(display).trim()}`, WEBKIT_DISABLE_COMPOSITING_MODE: '1' },
    stdio: 'ignore',
  });

  const send: Command = async (method, path, body) => {
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, {
      method,
      ...(body && { body: JSON.stringify(body) }),
    });
    const { value } = await reply.json();
    if (!reply.ok) throw new Error(`${path}: ${value.message || value.error}`);
    return value;
  };
  // Until the port is open, fetch rejects and counts as not ready. The exit check keeps a dead
  // driver from being polled forever.
  while (!(await send('GET', '/status').catch(() => null))) {
    if (service.exitCode !== null) throw new Error('the driver of WebKit ended before it was ready');
    await pause(10);
  }
  const { sessionId } = await send('POST', '/session', {
    // WebKit's microphone hears a tone.
    capabilities: {
      alwaysMatch: { 'webkitgtk:browserOptions': { args: ['--automation', '--enable-mock-capture-devices=true'] } },
    },
  });
  const command: Command = (method, path, body) => send(method, `/session/${sessionId}${path}`, body);
  await command('POST', '/window/rect', { x: 0, y: 0, width: 1280, height: 800 });

  return {
    command,
    async end() {
      // Both programs are stopped even if the session cannot be deleted, and that error still
      // reaches the caller.
      await command('DELETE', '').finally(() => Promise.all([service, screen].map(stop)));
    },
  };
}

async function stop(program: ChildProcess) {
  // Listens before the kill, so the exit cannot be missed.
  const exited = once(program, 'exit');
  program.kill();
  await exited;
}
