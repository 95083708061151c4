import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import * as v from 'valibot';

/** What is kept in place of the password. */
const HashedPassword = v.object({ salt: v.string(), hash: v.string() });
type HashedPassword = v.InferOutput<typeof HashedPassword>;

/** The access password, and the devices that have given it. */
export interface Access {
  /** What holds both. Without it there is no password, which is the way back for whoever forgot theirs. */
  readonly file: string;
  hasPassword(): boolean;
  /** Whether a device that has logged in bears this token. */
  admits(token: string | undefined): boolean;
  /** The device's token; null when the password is wrong. */
  logIn(password: string): Promise<string | null>;
  /** The token of the device that changes it. All others have to log in again. */
  changePassword(next: string): Promise<string>;
}

export const STAY_SECONDS = 365 * 24 * 60 * 60;

/** Logins are forgotten by number, not by date: a clock that is ahead for a moment would end them all for good. */
const MOST_SESSIONS = 200;

const Kept = v.object({
  password: HashedPassword,
  /** By the hash of its token, until when a device stays logged in. */
  sessions: v.record(v.string(), v.number()),
});
type Kept = v.InferOutput<typeof Kept>;

export function openAccess(dataDir: string): Access {
  const file = join(dataDir, 'config.json');
  let kept = read(file);

  return {
    file,
    hasPassword: () => kept !== null,
    admits: (token) => kept !== null && token !== undefined && (kept.sessions[hashToken(token)] ?? 0) > Date.now(),
    async logIn(password) {
      const before = kept?.password;
      // It may have been changed while this one was being checked.
      if (!before || !(await isPassword(password, before)) || kept?.password !== before) return null;
      const { token, session } = newSession();
      const latest = Object.entries(kept.sessions).slice(1 - MOST_SESSIONS);
      kept = { password: before, sessions: { ...Object.fromEntries(latest), ...session } };
      try {
        write(file, kept);
      } catch {
        // On a full disk it holds until the server's next start.
      }
      return token;
    },
    async changePassword(next) {
      const { token, session } = newSession();
      const changed = { password: await hashPassword(next), sessions: session };
      write(file, changed);
      kept = changed;
      return token;
    },
  };
}

function newSession() {
  const token = randomBytes(32).toString('base64url');
  return { token, session: { [hashToken(token)]: Date.now() + STAY_SECONDS * 1000 } };
}

/** Whoever reads the file, say in a backup, can't log in with it. */
const hashToken = (token: string) => createHash('sha256').update(token).digest('base64url');

function read(file: string): Kept | null {
  try {
    return v.parse(Kept, JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw new Error(`访问密码的文件读不出来：${file}\n删掉它再启动，就可以重新设置访问密码。`, { cause: error });
  }
}

/** The file is always whole: the old one or the new one. */
function write(file: string, kept: Kept) {
  const draft = `${file}.new`;
  try {
    writeFileSync(draft, `${JSON.stringify(kept, null, 2)}\n`, { mode: 0o600, flush: true });
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

const derive = promisify<string, string, number, object, Buffer>(scrypt);
/** Each guess costs whoever has the file about 32 MB and a tenth of a second. */
const COST = { N: 2 ** 15, r: 8, p: 3, maxmem: 64 * 1024 * 1024 };
const HASH_BYTES = 32;

async function hashPassword(password: string, salt = randomBytes(16).toString('base64')): Promise<HashedPassword> {
  return { salt, hash: (await derive(password, salt, HASH_BYTES, COST)).toString('base64') };
}

async function isPassword(password: string, { salt, hash }: HashedPassword): Promise<boolean> {
  const known = Buffer.from(hash, 'base64');
  const given = Buffer.from((await hashPassword(password, salt)).hash, 'base64');
  return known.length === given.length && timingSafeEqual(known, given);
}
