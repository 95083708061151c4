/** SQLite's result codes that something can be done about. */
export const SQLITE = { BUSY: 5, IO_ERROR: 10, CORRUPT: 11, FULL: 13, NOT_A_DATABASE: 26 } as const;

/** A read beyond the file's end: the one I/O error that speaks of the file and not of the disk. */
const SHORT_READ = 522;

const codeOf = (error: unknown): number => Number((error as { errcode?: unknown } | null)?.errcode) || 0;

/** The primary result code of a failure from SQLite, 0 for any other. */
export const sqliteCode = (error: unknown): number => codeOf(error) & 0xff;

/** Whether the failure says that the database file is broken. */
export function isDamage(error: unknown): boolean {
  const code = sqliteCode(error);
  return code === SQLITE.CORRUPT || code === SQLITE.NOT_A_DATABASE || codeOf(error) === SHORT_READ;
}
