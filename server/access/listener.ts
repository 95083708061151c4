import type { Socket } from 'node:net';
import type { Hono } from 'hono';
import { type Config, commandWith } from '../config.ts';
import type { Log } from '../log/log.ts';
import { type Endpoint, NETWORK, plainEndpoint, secureEndpoint, THIS_COMPUTER } from './endpoint.ts';
import { localUrl, networkUrls, urlOf } from './network.ts';

const serverOptions = {
  /** The room for a search for memories, which has the user's whole message in its URL. */
  maxHeaderSize: 1024 * 1024,
  /**
   * Node counts the time from before the last request was handled. With its default of 5 seconds, a request
   * that follows a large write on a busy machine would be cut off.
   */
  keepAliveTimeout: 60_000,
  /** No limit: by default, a large backup from a slow phone would be cut off after 5 minutes. */
  requestTimeout: 0,
  /** Node's default, which would otherwise go with `requestTimeout`. */
  headersTimeout: 60_000,
};

export type Listener = ReturnType<typeof openListener>;

/**
 * Opens the HTTP server and, beside it, the same over HTTPS: only there do browsers let another device use the
 * microphone. Without an access password both listen on loopback only, so that other devices can't even connect, unless
 * OSTREL_HOST says otherwise.
 */
export function openListener({ fetch }: Hono, config: Config, hasPassword: () => boolean, log: Log) {
  // Inside the phone app, only the app's own page asks.
  const configuredHost = config.appOrigin ? THIS_COMPUTER : config.host;
  const plain = plainEndpoint(fetch, serverOptions);
  /** The server over HTTPS; missing where that isn't possible. */
  let secure: Endpoint | undefined;
  const wantedHost = () => configuredHost ?? (hasPassword() ? NETWORK : THIS_COMPUTER);

  async function openSecure() {
    const opened = await secureEndpoint(fetch, config.dataDir, serverOptions);
    leadToHttps(opened);
    await listenOn(opened, config.httpsPort, wantedHost(), 'OSTREL_HTTPS_PORT');
    secure = opened;
  }

  /** Without HTTPS, all else works. */
  const warn = (error: Error) =>
    log.warn('Access', `HTTPS 地址没有开，平板和手机上用不了麦克风，其它功能不受影响。${error.message}`);

  async function move(endpoint: Endpoint, setting: string) {
    if (endpoint.host() !== wantedHost()) await listenOn(endpoint, endpoint.port(), wantedHost(), setting);
  }

  return {
    async listen() {
      await listenOn(plain, config.port, wantedHost(), 'OSTREL_PORT');
      if (!config.appOrigin) await openSecure().catch(warn);
    },
    async close() {
      await Promise.all([plain.close(), secure?.close()]);
    },
    /**
     * Listens on the network after a password change, and ends what other devices have opened before. Whatever runs on
     * this computer goes on.
     */
    async followPassword() {
      // Inside the phone app, nothing changes, and another app could take the port.
      if (config.appOrigin) return;
      for (const endpoint of [plain, secure]) endpoint?.dropOthers();
      await move(plain, 'OSTREL_PORT');
      await (secure ? move(secure, 'OSTREL_HTTPS_PORT') : openSecure()).catch(warn);
    },
    /** The port for HTTPS; 0 without one. */
    httpsPort: () => secure?.port() ?? 0,
    ports: () => [plain.port(), secure?.port() ?? 0],
    url: () => localUrl(plain.host(), plain.port()),
    /** URLs for other devices; empty without a password. */
    networkUrls() {
      if (!hasPassword()) return [];
      const encrypted = secure ? networkUrls(secure.host(), secure.port(), 'https') : [];
      return encrypted.length > 0 ? encrypted : networkUrls(plain.host(), plain.port());
    },
  };
}

/** Sends browsers that ask by HTTP to HTTPS: people type an address without its `https://`. */
function leadToHttps({ server, sockets }: Endpoint) {
  server.on('tlsClientError', ({ code }: NodeJS.ErrnoException, client: Socket) => {
    if (code !== 'ERR_SSL_HTTP_REQUEST') return;
    const { remoteAddress, remotePort, localAddress = '', localPort = 0 } = client;
    // A reply over the TLS socket itself would be encrypted.
    const plain = [...sockets].find((each) => each.remotePort === remotePort && each.remoteAddress === remoteAddress);
    const location = urlOf(localAddress, localPort, 'https');
    plain?.end(`HTTP/1.1 302 Found\r\nlocation: ${location}/\r\nconnection: close\r\n\r\n`);
  });
}

/**
 * Has an endpoint listen, or move there if it does already. Rejects with a message for the user, which names the
 * environment variable to change.
 */
async function listenOn(endpoint: Endpoint, port: number, host: string, setting: string) {
  try {
    await (endpoint.host() ? endpoint.moveTo(host) : endpoint.listen(port, host));
  } catch (error) {
    throw new Error(explain(error as NodeJS.ErrnoException, port, host, setting), { cause: error });
  }
}

function explain({ code, message }: NodeJS.ErrnoException, port: number, host: string, setting: string): string {
  const otherwise = `换一个端口启动：${commandWith(setting, String(port > 65_000 ? port - 1 : port + 1))}`;
  if (code === 'EADDRINUSE') return `端口 ${port} 已被别的程序占用。请关掉那个程序，或者${otherwise}`;
  // Windows sets whole ranges of ports aside, for virtual machines above all, and others after each restart.
  if (code === 'EACCES' && process.platform === 'win32')
    return `端口 ${port} 被 Windows 或别的程序占着。请${otherwise}`;
  if (code === 'EACCES') return `没有权限使用端口 ${port}。请换一个 1024 以上的：${commandWith(setting, '8080')}`;
  if (code === 'EADDRNOTAVAIL') return `这台电脑没有地址 ${host}。请检查 OSTREL_HOST。`;
  return `服务起不来：${message}`;
}
