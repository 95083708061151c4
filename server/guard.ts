import { isIP } from 'node:net';
import type { HttpBindings } from '@hono/node-server';
import type { Context, MiddlewareHandler } from 'hono';
import { getCookie } from 'hono/cookie';
import { html } from 'hono/html';
import { ROUTES, type Refusal } from '../common/protocol.ts';
import type { Access } from './access/access.ts';
import { urlOf } from './access/network.ts';

export const SESSION_COOKIE = 'ostrel_session';

/**
 * Decides who may call the server; stands in front of every route.
 *
 * Listening on loopback alone keeps nobody out who sits in the browser: any web page can
 * send requests to a local port, and can point a name of its own at 127.0.0.1 to read the answers.
 */
export function guard(access: Pick<Access, 'hasPassword' | 'admits'>): MiddlewareHandler {
  return async (c, next) => {
    // Shown within another site, the page could be pressed by people who think that they press something else.
    c.header('content-security-policy', "frame-ancestors 'self'");
    const api = c.req.path.startsWith('/api/');
    const acts = api || c.req.method !== 'GET';
    const refusal = refuseDevice(c, access.hasPassword()) ?? refuseHost(c) ?? (acts ? refuseForeignPage(c) : undefined);
    if (refusal) return api ? c.json(refusal, 403) : c.text(refusal.message, 403);
    if (!access.hasPassword() || OPEN.test(c.req.path) || access.admits(getCookie(c, SESSION_COOKIE))) return next();
    return api ? c.json(LOGIN_NEEDED, 401) : c.html(TO_LOGIN, 401);
  };
}

/**
 * Open to whoever has yet to log in: the way in, what a browser asks for without its cookies when it
 * installs the page, and whether there is a server at all, without which the page would send its
 * provider requests past it.
 */
const OPEN = new RegExp(`^(/login|/icons/[^/]+|/manifest\\.webmanifest|${ROUTES.serverInfo})$`);

const LOGIN_NEEDED = {
  ...refuse('LOCAL_SERVER_UNAUTHORIZED', '本机服务的登录状态已失效，需要重新输入访问密码。'),
  needLogin: true,
};

/**
 * After a link on another site the cookie is missing, also from every redirect that follows. A page's
 * own way on has it again, so that nobody who is logged in is asked for the password.
 */
const TO_LOGIN = html`<!doctype html><meta name="color-scheme" content="light dark" />
  <meta http-equiv="refresh" content="0; url=/login" />`;

/** The computer that runs the server, by whichever of its addresses. */
export function isThisComputer(c: Context): boolean {
  const { remoteAddress, localAddress } = socketOf(c);
  return Boolean(remoteAddress && (/^(::1$|(::ffff:)?127\.)/i.test(remoteAddress) || remoteAddress === localAddress));
}

/** Without a password, nothing could tell a wanted device from any other. */
function refuseDevice(c: Context, hasPassword: boolean): Refusal | undefined {
  if (hasPassword || isThisComputer(c)) return undefined;
  return refuse(
    'OTHER_DEVICE',
    '还没有设置访问密码，别的设备进不来。请在运行本服务的电脑上打开「设置 → 高级设置 → 访问密码」，设置一个。',
  );
}

/** A foreign name that leads here is how a web page gets around the browser's same-origin rule; an IP address can't be pointed elsewhere. */
function refuseHost(c: Context): Refusal | undefined {
  const name = (c.req.header('host') ?? '').replace(/:\d+$/, '').replace(/^\[(.*)\]$/, '$1');
  if (isIP(name) || /^(.+\.)?localhost$/i.test(name)) return undefined;
  const { localAddress = '', localPort = 0 } = socketOf(c);
  const known = isThisComputer(c) ? 'localhost' : localAddress.replace(/^::ffff:/i, '');
  return refuse('UNKNOWN_HOST', `不能用这个地址访问。请在浏览器里打开 ${urlOf(known, localPort)}`);
}

function refuseForeignPage(c: Context): Refusal | undefined {
  const origin = c.req.header('origin');
  const site = c.req.header('sec-fetch-site');
  const ownPage =
    (!origin || origin === `http://${c.req.header('host')}`) && (!site || site === 'same-origin' || site === 'none');
  return ownPage ? undefined : refuse('FOREIGN_PAGE', '请求来自别的网页，已拒绝。请直接打开本服务的页面。');
}

function socketOf(c: Context) {
  return (c.env as HttpBindings).incoming.socket;
}

function refuse(code: string, message: string): Refusal {
  return { ok: false, code, message };
}
