/*
 * Offers the persona's browser over HTTP: one route tells its state, the other carries out an
 * action. Both settle the access level and then the device before they touch the browser. All
 * requests share one `PersonaBrowser` and one store of consents, so a consent asked for in one
 * request can be redeemed in a later one.
 */
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import type { AgentBrowserReply, BrowserStatus } from '../../common/protocol/agent.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { isThisComputer } from '../access/guard.ts';
import { activeAccessFor, loginOf, storedAccess } from '../agent/access-level.ts';
import { openConsents } from '../agent/consents.ts';
import { readJson, Refused } from '../http.ts';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import { type BrowserSetting, PersonaBrowser } from './browser.ts';
import { removeOldProfiles } from './launch.ts';

/**
 * Takes 9 as well as '9', and turns what is missing into '', so each argument arrives as a string.
 */
const text = v.optional(v.pipe(v.union([v.string(), v.number()]), v.transform(String)), '');
const Asked = v.object({
  access: v.optional(v.unknown()),
  action: v.picklist(['open', 'goto', 'snapshot', 'click', 'type', 'press_enter', 'close']),
  args: v.optional(v.object({ url: text, ref: text, text }), {}),
  reply: v.optional(v.string()),
  approvalToken: v.optional(v.string()),
});

/**
 * `mayDownload` isn't for the caller to give, since it follows from the stored access level.
 */
interface Setting extends Omit<BrowserSetting, 'mayDownload'> {
  values: Pick<Values, 'part'>;
  log: Pick<Log, 'info'>;
}

/** Refuses other devices: the window shows on this computer, where only its user can log in or see what she does. */
function checkDevice(c: Context) {
  if (isThisComputer(c)) return;
  throw new Refused(403, 'OTHER_DEVICE', '浏览器只能在运行本服务的电脑上用，现在用的是别的设备。');
}

/** The persona's own browser window on this computer. */
export function browserRoutes({ values, log, ...setting }: Setting) {
  // A function rather than a value, so that a changed level counts from the next time it is
  // called.
  const browser = new PersonaBrowser({ ...setting, mayDownload: () => /auto|full/.test(storedAccess(values)) });
  const consents = openConsents();
  const routes = new Hono();
  void removeOldProfiles();

  routes.get(ROUTES.browserStatus, async (c) => {
    // Called only for its refusal; the level that it returns doesn't matter for the status.
    activeAccessFor(c.req.query('access'), values);
    checkDevice(c);
    const executable = await browser.executable();
    return c.json({
      ok: true,
      available: executable !== null,
      executable: executable ?? '',
      running: browser.isOpen(),
    } satisfies BrowserStatus);
  });

  routes.post(ROUTES.agentBrowser, async (c) => {
    const { access, action, args, reply, approvalToken } = await readJson(c, Asked, 1024 * 1024);
    const level = activeAccessFor(access, values);
    checkDevice(c);
    // Only an action that would open the window needs consent, so those in an open one go on
    // without a question.
    if (level === 'strict' && (await browser.wouldOpen(action))) {
      const question = { login: loginOf(c), kind: 'browser', subject: '' };
      // The first request brings no token and is answered with one. The request that brings it
      // back passes if `redeem` accepts it for the same question; otherwise a new token is handed
      // out.
      if (!(approvalToken && consents.redeem(question, approvalToken))) {
        const asking = { needApproval: true, approvalToken: consents.ask(question) } as const;
        return c.json({ ok: false, message: '打开浏览器要先由用户同意。', ...asking } satisfies AgentBrowserReply);
      }
    }
    // Aborts when the asker goes away, and so lets `take` know of it.
    const pageLeft = c.req.raw.signal;
    try {
      const done = await browser.take(action, { ...args, reply }, pageLeft);
      log.info('Agent', `浏览器：${action}`);
      return c.json({ ok: true, text: done, site: browser.site } satisfies AgentBrowserReply);
    } catch (error) {
      // Nobody is left to read an answer, and this value keeps the Node adapter from writing one.
      // Other errors go on to the app's error handler.
      if (pageLeft.aborted) return RESPONSE_ALREADY_SENT;
      throw error;
    }
  });

  return { routes, close: () => browser.close() };
}
