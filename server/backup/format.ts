/**
 * A backup is a zip file with the database, a folder for each plug-in and skill, and a list of all its files. Backups of
 * older versions are JSON: all values of the store.
 */
import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';
import * as v from 'valibot';

/** The number of the backup's format, raised when an older version couldn't read what this one writes. */
export const FORMAT = 1;

export const CONTENTS = 'backup.json';
export const DATABASE = 'ostrel.sqlite';
/** The file with the keys that weren't in the database, but in a phone's key store. */
export const SECRETS = 'secrets.json';
export const MODS = 'mods';
export const SKILLS = 'skills';

export const BackupContents = v.object({
  format: v.number(),
  /** The version of the program that wrote the backup. */
  version: v.string(),
  files: v.record(v.string(), v.object({ size: v.number(), sha256: v.string() })),
});
export type BackupContents = v.InferOutput<typeof BackupContents>;

/**
 * Counts and hashes a file while `data` is read. The returned function gives what the list says of it, and is called at
 * the end.
 */
export function startChecksum(data: Readable) {
  const hash = createHash('sha256');
  let size = 0;
  data.on('data', (chunk: Buffer) => {
    hash.update(chunk);
    size += chunk.length;
  });
  return () => ({ size, sha256: hash.digest('hex') });
}

export const Secrets = v.record(v.string(), v.string());
export type Secrets = v.InferOutput<typeof Secrets>;
