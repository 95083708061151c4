/*
 * Serves the login form, the login itself, the access status and the password change. A right
 * password sets the session cookie and leads to `LET_IN`; that second request shows whether the
 * browser kept the cookie, and goes on to `/` if it did. A password change runs in a fixed order:
 * store the password, renew this browser's session, then let the listener follow, since its host
 * depends on whether a password exists.
 */
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { AuthStatus } from '../../common/protocol/server.ts';
import { readForm, Refused, readJson } from '../http.ts';
import type { Log } from '../log/log.ts';
import { type Access, TypedPassword } from './access.ts';
import type { Attempts } from './attempts.ts';
import { isLoggedIn, isThisComputer, setSession } from './guard.ts';
import type { Listener } from './listener.ts';
import { loginPage } from './login-page.ts';

const MAX_BODY_BYTES = 10_000;

/** Where the right password leads. Whoever isn't logged in there has a browser that has refused the session's cookie. */
const LET_IN = '/login?let-in';
const COOKIE_NEEDED = '密码是对的，但浏览器没有记住登录。请在浏览器的设置里允许这个网址使用 Cookie，再输入一次密码。';

interface Parts {
  access: Access;
  attempts: Attempts;
  listener: Listener;
  log: Log;
}

export function accessRoutes({ access, attempts, listener, log }: Parts) {
  const routes = new Hono<{ Bindings: HttpBindings }>();

  function showLogin(c: Context, status: 200 | 401 | 429, note = '') {
    c.header('cache-control', 'no-store');
    // Only this computer sees the full path; other devices learn just the file's name.
    const file = isThisComputer(c) ? ` ${access.file}` : '数据目录里的 config.json';
    return c.html(loginPage({ note, isRefused: status !== 200, file }), status);
  }

  routes.get('/login', (c) => {
    const isIn = !access.hasPassword() || isLoggedIn(c, access);
    if (isIn) return c.redirect('/');
    return showLogin(c, 200, c.req.query('let-in') === undefined ? '' : COOKIE_NEEDED);
  });

  routes.post('/login', async (c) => {
    const { password } = await readForm(c, v.object({ password: TypedPassword }), MAX_BODY_BYTES);
    const attempt = await attempts.make(c, () => access.logIn(password));
    // `null` means no session was granted, and the attempt then brings the status and the message
    // to show.
    if (attempt.granted === null) return showLogin(c, attempt.status, attempt.message);
    setSession(c, attempt.granted);
    // 303 makes the browser follow with a GET, so reloading doesn't send the password again.
    return c.redirect(LET_IN, 303);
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
    if (!isThisComputer(c))
      throw new Refused(403, 'OTHER_DEVICE', '访问密码只能在运行本服务的电脑上，由启动它的账户修改。');
    const { next } = await readJson(c, v.object({ next: TypedPassword }), MAX_BODY_BYTES);
    // `12345678` fails for want of a non-digit, `1234567a` passes.
    if (next.length < 8 || !/\d/.test(next) || !/\D/.test(next)) {
      throw new Refused(400, 'WEAK_PASSWORD', '新密码至少 8 位，且要同时含数字和一个其他字符（字母或符号）。');
    }
    setSession(c, await access.changePassword(next).catch(refuseWithoutRoom));
    attempts.reset();
    // The password is already stored by now, so a failure here is only logged and the request
    // still succeeds.
    await listener.followPassword().catch((error: Error) => {
      log.error('Access', `其它设备连不上这台电脑：${error.message}`);
    });
    // Read after the move, because the URLs follow from the hosts listened on.
    const addresses = listener.networkUrls();
    for (const url of addresses) log.info('Access', `其它设备现在可以打开：${url}`);
    return c.json({ ok: true, addresses });
  });

  return routes;
}

/**
 * The return type `never` keeps the result of `catch` a plain session for `setSession`.
 */
function refuseWithoutRoom(error: NodeJS.ErrnoException): never {
  if (error.code !== 'ENOSPC' && error.code !== 'EDQUOT') throw error;
  throw new Refused(507, 'DISK_FULL', '磁盘空间不足，访问密码没有改。腾出一些空间后再试一次。');
}
