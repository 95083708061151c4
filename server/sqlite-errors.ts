/** The primary result codes of SQLite that the server reacts to. */
export const SQLITE = {
  ERROR: 1,
  PERMISSION: 3,
  BUSY: 5,
  LOCKED: 6,
  READ_ONLY: 8,
  IO_ERROR: 10,
  CORRUPT: 11,
  FULL: 13,
  CANT_OPEN: 14,
  PROTOCOL: 15,
  NOT_A_DATABASE: 26,
} as const;

/** The extended code of a read beyond the end of the file. Other I/O errors blame the disk, this one the file. */
const SHORT_READ = 522;

const codeOf = (error: unknown): number => Number((error as { errcode?: unknown } | null)?.errcode) || 0;

/** The error's primary result code; 0 when it isn't from SQLite. */
export const sqliteCode = (error: unknown): number => codeOf(error) & 0xff;

/** Whether the error means that the database file is corrupt. */
export function isDamage(error: unknown): boolean {
  const code = sqliteCode(error);
  return code === SQLITE.CORRUPT || code === SQLITE.NOT_A_DATABASE || codeOf(error) === SHORT_READ;
}

/** Whether the disk has no room left, which SQLite and Node say differently. */
export const isFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '') || sqliteCode(error) === SQLITE.FULL;

/** Whether a transaction stood in the way. Of a copy that couldn't begin, Node says that there was "not an error". */
export const isLocked = (error: unknown): boolean =>
  (error as NodeJS.ErrnoException).code === 'ERR_SQLITE_ERROR' &&
  ([0, SQLITE.BUSY, SQLITE.LOCKED] as number[]).includes(sqliteCode(error));
