import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import * as v from 'valibot';
import { type AuthStatus, ROUTES } from '../../common/protocol.ts';
import { isLoggedIn, isThisComputer, setSession } from '../guard.ts';
import { Refused, readJson } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Access } from './access.ts';
import type { Listener } from './listener.ts';
import { loginPage } from './login-page.ts';

const MAX_BODY_BYTES = 10_000;

/** Phone keyboards often append a space. */
const password = v.pipe(v.string(), v.trim());

export function accessRoutes({ access, listener, log }: { access: Access; listener: Listener; log: Log }) {
  const routes = new Hono<{ Bindings: HttpBindings }>();
  /** One limit for all other devices, since an attacker can change its address. They can't lock out this computer. */
  const limits = { here: rateLimit(), network: rateLimit() };

  function showLogin(c: Context, status: 200 | 401 | 429, note = '') {
    c.header('cache-control', 'no-store');
    return c.html(loginPage(note, isThisComputer(c) ? ` ${access.file}` : '数据目录里的 config.json'), status);
  }

  routes.get('/login', (c) => {
    const isIn = !access.hasPassword() || isLoggedIn(c, access);
    return isIn ? c.redirect('/') : showLogin(c, 200);
  });

  routes.post('/login', bodyLimit({ maxSize: MAX_BODY_BYTES }), async (c) => {
    const given = v.safeParse(password, (await c.req.parseBody()).password);
    const limit = limits[isThisComputer(c) ? 'here' : 'network'];
    if (limit.wait() > 0) return showLogin(c, 429, `连续输错太多次，请${inWords(limit.wait())}后再试。`);
    limit.count();
    const token = given.success ? await access.logIn(given.output) : null;
    if (!token) {
      log.warn('Access', `访问密码不对，来自 ${c.env.incoming.socket.remoteAddress}`);
      return showLogin(
        c,
        401,
        limit.wait() > 0 ? `密码不对。请${inWords(limit.wait())}后再试。` : '密码不对，请再试一次。',
      );
    }
    limit.reset();
    setSession(c, token);
    return c.redirect('/', 303);
  });

  routes.get(ROUTES.authStatus, (c) =>
    c.json({
      ok: true,
      isAdmin: isThisComputer(c),
      isDefaultPassword: !access.hasPassword(),
      passwordManagedByConfig: access.hasPassword(),
      addresses: listener.networkUrls(),
    } satisfies AuthStatus),
  );

  routes.post(ROUTES.changePassword, async (c) => {
    if (!isThisComputer(c)) throw new Refused(403, 'OTHER_DEVICE', '访问密码只能在运行本服务的电脑上修改。');
    const { next } = await readJson(c, v.object({ next: password }), MAX_BODY_BYTES);
    if (next.length < 8 || !/\d/.test(next) || !/\D/.test(next)) {
      throw new Refused(400, 'WEAK_PASSWORD', '新密码至少 8 位，且要同时含数字和一个其他字符（字母或符号）。');
    }
    setSession(c, await access.changePassword(next).catch(refuseWithoutRoom));
    for (const limit of Object.values(limits)) limit.reset();
    // Listening again closes all connections, so the reply must be out first.
    c.env.outgoing.once('close', () => void listenOnNetwork());
    return c.json({ ok: true, addresses: listener.networkUrls() });
  });

  async function listenOnNetwork() {
    try {
      await listener.restart();
      for (const url of listener.networkUrls()) log.info('Access', `其它设备现在可以打开：${url}`);
    } catch (error) {
      log.error('Access', `其它设备连不上这台电脑：${(error as Error).message}`);
    }
  }

  return routes;
}

function refuseWithoutRoom(error: NodeJS.ErrnoException): never {
  if (error.code !== 'ENOSPC' && error.code !== 'EDQUOT') throw error;
  throw new Refused(507, 'DISK_FULL', '磁盘空间不足，访问密码没有改。腾出一些空间后再试一次。');
}

function inWords(ms: number): string {
  const seconds = Math.ceil(ms / 1000);
  return seconds < 60 ? ` ${seconds} 秒` : ` ${Math.ceil(seconds / 60)} 分钟`;
}

const FREE_TRIES = 5;
const FIRST_WAIT_MS = 30_000;
const LONGEST_WAIT_MS = 60 * 60_000;

/** Exponential backoff: after a few free tries, each wrong password doubles the wait before the next. */
function rateLimit() {
  let tries = 0;
  let lockedUntil = 0;
  return {
    /** Milliseconds until the next try is allowed. */
    wait: () => Math.max(0, lockedUntil - performance.now()),
    /** Called before the password is checked, so that parallel tries all count. */
    count() {
      tries += 1;
      if (tries < FREE_TRIES) return;
      lockedUntil = performance.now() + Math.min(FIRST_WAIT_MS * 2 ** (tries - FREE_TRIES), LONGEST_WAIT_MS);
    },
    reset() {
      tries = lockedUntil = 0;
    },
  };
}
