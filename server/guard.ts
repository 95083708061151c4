import { isIP } from 'node:net';
import type { HttpBindings } from '@hono/node-server';
import type { Context, MiddlewareHandler } from 'hono';
import type { Refusal } from '../common/protocol.ts';

/**
 * Decides who may call the server; stands in front of every route.
 *
 * Listening on loopback alone keeps nobody out who sits in the browser: any web page can
 * send requests to a local port, and can point a name of its own at 127.0.0.1 to read the answers.
 */
export function guard(): MiddlewareHandler {
  return async (c, next) => {
    const api = c.req.path.startsWith('/api/');
    const refusal = refuseDevice(c) ?? refuseHost(c) ?? (api ? refuseForeignPage(c) : undefined);
    if (!refusal) return next();
    return api ? c.json(refusal, 403) : c.text(refusal.message, 403);
  };
}

/** Other devices stay outside until there is an access password that could let them in. */
function refuseDevice(c: Context): Refusal | undefined {
  const { remoteAddress, localAddress } = socketOf(c);
  const caller = remoteAddress?.replace(/^::ffff:/i, '');
  const fromHere = caller && (caller === '::1' || caller.startsWith('127.') || remoteAddress === localAddress);
  if (fromHere) return undefined;
  return refuse('OTHER_DEVICE', '现在只能在运行本服务的电脑上使用。请在那台电脑的浏览器里打开。');
}

/** A foreign name that leads here is how a web page gets around the browser's same-origin rule; an IP address can't be pointed elsewhere. */
function refuseHost(c: Context): Refusal | undefined {
  const name = (c.req.header('host') ?? '').replace(/:\d+$/, '').replace(/^\[(.*)\]$/, '$1');
  if (isIP(name) || /^(.+\.)?localhost$/i.test(name)) return undefined;
  return refuse('UNKNOWN_HOST', `不能用这个地址访问。请在浏览器里打开 http://localhost:${socketOf(c).localPort}`);
}

function refuseForeignPage(c: Context): Refusal | undefined {
  const origin = c.req.header('origin');
  const site = c.req.header('sec-fetch-site');
  const ownPage = (!origin || origin === `http://${c.req.header('host')}`) && (!site || site === 'same-origin' || site === 'none');
  return ownPage ? undefined : refuse('FOREIGN_PAGE', '请求来自别的网页，已拒绝。请直接打开本服务的页面。');
}

function socketOf(c: Context) {
  return (c.env as HttpBindings).incoming.socket;
}

function refuse(code: string, message: string): Refusal {
  return { ok: false, code, message };
}
