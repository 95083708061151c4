import { isIP, type Socket } from 'node:net';
import type { TLSSocket } from 'node:tls';
import type { HttpBindings } from '@hono/node-server';
import type { Context, MiddlewareHandler } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { html } from 'hono/html';
import { ROUTES, type Refusal } from '../../common/protocol/routes.ts';
import { type Access, SESSION_SECONDS } from './access.ts';
import { openAccounts } from './accounts.ts';
import { isFromHere, isLoopback, plainAddress, urlOf } from './network.ts';

const SESSION_COOKIE = 'ostrel_session';

/**
 * The tokens of the browser's sessions, of which any may be the valid one. A login over plain HTTP also holds over
 * HTTPS, and on the server's own computer browsers send both cookies either way.
 */
export const sessionsOf = (c: Context) => [getCookie(c, SESSION_COOKIE, 'host'), getCookie(c, SESSION_COOKIE)];

export const isLoggedIn = (c: Context, access: Pick<Access, 'admits'>) =>
  sessionsOf(c).some((token) => access.admits(token));

/**
 * Sets the session's cookie. One that was set over HTTPS never crosses the network in the clear. It needs a name of its
 * own: a browser lets no plain page replace such a cookie, so nobody could log in there any more.
 */
export function setSession(c: Context, token: string) {
  const encrypted = schemeOf(c) === 'https' && ({ prefix: 'host', secure: true } as const);
  setCookie(c, SESSION_COOKIE, token, {
    httpOnly: true,
    sameSite: 'Strict',
    path: '/',
    maxAge: SESSION_SECONDS,
    ...encrypted,
  });
}

/**
 * Middleware in front of every route that decides who may call the server.
 *
 * Listening on loopback doesn't keep other websites out: any page in the user's browser can send
 * requests to a local port, and can read the replies by DNS rebinding.
 */
export function guard(access: Pick<Access, 'hasPassword' | 'admits'>): MiddlewareHandler {
  const isFromOtherAccount = openAccounts();
  return async (c, next) => {
    // Against clickjacking, no other website may show the page in a frame.
    c.header('content-security-policy', "frame-ancestors 'self'");
    const api = c.req.path.startsWith('/api/');
    // Links from other websites may open the page.
    const isNavigation = !api && c.req.method === 'GET';
    const socket = socketOf(c);
    c.set(OTHER_ACCOUNT, await isFromOtherAccount(socket));
    const refusal =
      refuseHost(c) ?? refuseDevice(c, access.hasPassword()) ?? (isNavigation ? undefined : refuseForeignPage(c));
    if (refusal) return api ? c.json(refusal, 403) : c.text(refusal.message, 403);
    if (!isThisComputer(c)) passedOn.add(socket);
    if (!access.hasPassword() || OPEN.test(c.req.path) || isLoggedIn(c, access)) return next();
    return api ? c.json(LOGIN_NEEDED, 401) : c.html(TO_LOGIN, 401);
  };
}

/**
 * Paths that need no login: the login page, files that browsers request without cookies when they
 * install the page, and the server's name. Without the last, a logged-out page would think that there
 * is no server and send its provider requests directly.
 */
const OPEN = new RegExp(`^(/login|/icons/[^/]+|/manifest\\.webmanifest|${ROUTES.serverInfo})$`);

const LOGIN_NEEDED = {
  ...refuse('LOCAL_SERVER_UNAUTHORIZED', '本机服务的登录状态已失效，需要重新输入访问密码。'),
  needLogin: true,
};

/**
 * Leads to the login by a refresh, not by an HTTP redirect. The cookie is `SameSite=Strict`: when a link on another
 * website leads here, the browser omits it, also from redirects. A refresh from our own page sends it again, so
 * logged-in users aren't asked for the password.
 */
const TO_LOGIN = html`<!doctype html><meta name="color-scheme" content="light dark" />
  <meta http-equiv="refresh" content="0; url=/login" />`;

/** The context's variable that tells whether another person's account on this computer has sent the request. */
const OTHER_ACCOUNT = 'isFromOtherAccount';

/** Whether the request comes from the user at the computer that runs the server. */
export const isThisComputer = (c: Context): boolean =>
  isFromHere(socketOf(c)) && !isPassedOn(c) && !c.get(OTHER_ACCOUNT);

/** What proxies add to the requests that they pass on. */
const PASSED_ON = /^(?:forwarded|via|x-forwarded-.+|x-real-ip|x-client-ip|true-client-ip|cf-connecting-ip)$/;

/**
 * Whether a port forward or a proxy has passed the request on, which makes anybody's connection come from this computer.
 * Browsers name the address at which they have found the forward.
 */
function isPassedOn(c: Context): boolean {
  const { socket, httpVersion } = (c.env as HttpBindings).incoming;
  const name = hostNameOf(c);
  const isAddressed = !name || isLoopback(name) || name === plainAddress(socket.localAddress);
  // No browser has spoken HTTP 1.0 for decades, but proxies do by default.
  return !isAddressed || httpVersion === '1.0' || Object.keys(c.req.header()).some((header) => PASSED_ON.test(header));
}

/** Connections on which others have come in, though some come from this computer. */
const passedOn = new WeakSet<Socket>();

/** Whether another device has opened the connection, or somebody else on this computer. */
export const isOthers = (socket: Socket) => !isFromHere(socket) || passedOn.has(socket);

/** The host that the request names, without its port and the brackets of IPv6 addresses. */
const hostNameOf = (c: Context) =>
  (c.req.header('host') ?? '')
    .replace(/:\d+$/, '')
    .replace(/^\[(.*)\]$/, '$1')
    .toLowerCase();

/** Refuses other devices without an access password: any device in the network could read everything. */
function refuseDevice(c: Context, hasPassword: boolean): Refusal | undefined {
  if (hasPassword || isThisComputer(c)) return undefined;
  const isNeighbour = c.get(OTHER_ACCOUNT);
  const who = isNeighbour ? '这台电脑的其他账户' : isFromHere(socketOf(c)) ? '转发来的连接' : '别的设备';
  const where = isNeighbour ? '启动本服务的那个账户里' : '运行本服务的电脑上';
  return refuse(
    'OTHER_DEVICE',
    `还没有设置访问密码，${who}进不来。请在${where}打开「设置 → 高级设置 → 访问密码」，设置一个。`,
  );
}

/**
 * Refuses unknown host names. By DNS rebinding, another website's name may resolve to this computer. An IP address
 * can't be rebound.
 */
function refuseHost(c: Context): Refusal | undefined {
  const name = hostNameOf(c);
  if (isIP(name) || isLoopback(name)) return undefined;
  const { localAddress = '', localPort = 0 } = socketOf(c);
  if (!isLoopback(plainAddress(localAddress)))
    return refuse(
      'UNKNOWN_HOST',
      `不能用这个地址访问。请在浏览器里打开 ${urlOf(localAddress, localPort, schemeOf(c))}`,
    );
  const here = urlOf('localhost', localPort, schemeOf(c));
  // Through a port forward, the browser may be anywhere.
  return refuse(
    'UNKNOWN_HOST',
    `不能用域名访问。在运行本服务的电脑上，请打开 ${here}；在别的设备上，请把域名换成 IP 地址。`,
  );
}

function refuseForeignPage(c: Context): Refusal | undefined {
  const own = `${schemeOf(c)}://${c.req.header('host')}`;
  const origin = c.req.header('origin');
  const site = c.req.header('sec-fetch-site');
  const referrer = c.req.header('referer');
  const ownPage =
    (!origin || origin === own) &&
    // Some proxies name this computer as the host. The page knows better where the browser has found it.
    (!referrer || URL.parse(referrer)?.origin === own) &&
    (!site || site === 'same-origin' || site === 'none');
  return ownPage ? undefined : refuse('FOREIGN_PAGE', '请求来自别的网页，已拒绝。请直接打开本服务的页面。');
}

/** Whether the connection itself uses HTTPS, whatever a header claims. */
const schemeOf = (c: Context) => ((socketOf(c) as Partial<TLSSocket>).encrypted ? 'https' : 'http');

function socketOf(c: Context) {
  return (c.env as HttpBindings).incoming.socket;
}

function refuse(code: string, message: string): Refusal {
  return { ok: false, code, message };
}
