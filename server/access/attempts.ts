import type { Context } from 'hono';
import type { Log } from '../log/log.ts';
import { isThisComputer } from './guard.ts';

export type Attempts = ReturnType<typeof openAttempts>;

type Outcome<Granted> = { granted: Granted } | { granted: null; status: 401 | 429; message: string };

/** Limits how often the access password can be guessed, wherever the server asks for it. */
export function openAttempts(log: Log) {
  /** All other devices share one limit, since an attacker can change its address. They can't lock out this computer. */
  const limits = { here: rateLimit(), network: rateLimit() };

  return {
    /** Makes a guess. `check` resolves to null when the password is wrong. During a lock-out, it isn't called. */
    async make<Granted>(c: Context, check: () => Promise<Granted | null>): Promise<Outcome<Granted>> {
      const limit = limits[isThisComputer(c) ? 'here' : 'network'];
      if (limit.wait() > 0) {
        return { granted: null, status: 429, message: `连续输错太多次，请${inWords(limit.wait())}后再试。` };
      }
      limit.count();
      const granted = await check();
      if (granted !== null) {
        limit.reset();
        return { granted };
      }
      log.warn('Access', `访问密码不对，来自 ${c.env.incoming.socket.remoteAddress}`);
      const again = limit.wait() > 0 ? `密码不对。请${inWords(limit.wait())}后再试。` : '密码不对，请再试一次。';
      return { granted: null, status: 401, message: again };
    },
    /** Forgets all wrong guesses, once there is a new password. */
    reset() {
      for (const limit of Object.values(limits)) limit.reset();
    },
  };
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
    /** Counts a try. Called before the password is checked, so that parallel tries all count. */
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
