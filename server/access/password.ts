import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import * as v from 'valibot';

/** What is kept in place of the password. */
export const HashedPassword = v.object({ salt: v.string(), hash: v.string() });
export type HashedPassword = v.InferOutput<typeof HashedPassword>;

const derive = promisify<string, string, number, object, Buffer>(scrypt);
/** Each guess costs whoever has the file about 32 MB and a tenth of a second. */
const COST = { N: 2 ** 15, r: 8, p: 3, maxmem: 64 * 1024 * 1024 };
const HASH_BYTES = 32;

export async function hashPassword(
  password: string,
  salt = randomBytes(16).toString('base64'),
): Promise<HashedPassword> {
  return { salt, hash: (await derive(password, salt, HASH_BYTES, COST)).toString('base64') };
}

export async function isPassword(password: string, { salt, hash }: HashedPassword): Promise<boolean> {
  const known = Buffer.from(hash, 'base64');
  const given = Buffer.from((await hashPassword(password, salt)).hash, 'base64');
  return known.length === given.length && timingSafeEqual(known, given);
}
