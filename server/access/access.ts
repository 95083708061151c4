import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import * as v from 'valibot';
import { writePrivately } from './private-file.ts';

/** What is stored in place of the password. */
const HashedPassword = v.object({ salt: v.string(), hash: v.string() });
type HashedPassword = v.InferOutput<typeof HashedPassword>;

/** The password as the user has typed it: phone keyboards often append a space. */
export const TypedPassword = v.pipe(v.string(), v.trim());

/** The access password and the sessions of logged-in devices. */
export interface Access {
  /** The file with the password's hash and the sessions. Users who forgot their password delete it. */
  readonly file: string;
  hasPassword(): boolean;
  /** Whether the token belongs to a valid session. */
  admits(token: string | undefined): boolean;
  /** Whether this is the password, without a session. */
  accepts(password: string): Promise<boolean>;
  /** Logs a device in and returns the new session's token; null when the password is wrong. */
  logIn(password: string): Promise<string | null>;
  /** Changes the password and ends all sessions. Returns the token of a new one, for the device that asked. */
  changePassword(next: string): Promise<string>;
}

export const SESSION_SECONDS = 365 * 24 * 60 * 60;

/**
 * The most sessions that are kept. The oldest are dropped by count, not by expiry: a clock that is wrong for a moment
 * would end them all.
 */
const MAX_SESSIONS = 200;

const Kept = v.object({
  password: HashedPassword,
  /** The time when each session expires in milliseconds, by the hash of its token. */
  sessions: v.record(v.string(), v.number()),
});
type Kept = v.InferOutput<typeof Kept>;

export function openAccess(dataDir: string): Access {
  const file = join(dataDir, 'config.json');
  let kept = read(file);

  async function accepts(password: string) {
    const before = kept?.password;
    // The password may have changed while this one was being hashed.
    return before !== undefined && (await isPassword(password, before)) && kept?.password === before;
  }

  return {
    file,
    accepts,
    hasPassword: () => kept !== null,
    admits: (token) => kept !== null && token !== undefined && (kept.sessions[hashToken(token)] ?? 0) > Date.now(),
    async logIn(password) {
      if (!(await accepts(password)) || !kept) return null;
      const { token, session } = newSession();
      const latest = Object.entries(kept.sessions).slice(1 - MAX_SESSIONS);
      kept = { ...kept, sessions: { ...Object.fromEntries(latest), ...session } };
      try {
        write(file, kept);
      } catch {
        // On a full disk, the session lasts until the server restarts.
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
  return { token, session: { [hashToken(token)]: Date.now() + SESSION_SECONDS * 1000 } };
}

/**
 * The hash under which a session is stored, so that nobody can log in with what they find in the file or a backup of
 * it.
 */
const hashToken = (token: string) => createHash('sha256').update(token).digest('base64url');

function read(file: string): Kept | null {
  try {
    return v.parse(Kept, JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') return null;
    // The file itself may be whole.
    if (syscall) throw error;
    throw new Error(`访问密码的文件读不出来：${file}\n删掉它再启动，就可以重新设置访问密码。`, { cause: error });
  }
}

const write = (file: string, kept: Kept) => writePrivately(file, `${JSON.stringify(kept, null, 2)}\n`);

const derive = promisify<string, string, number, object, Buffer>(scrypt);
/** The cost of hashing the password: 32 MB and a tenth of a second for each guess by whoever has stolen the file. */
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
