import { parse } from 'node:path';

/** What most disks take. */
const MAX_BYTES = 255;

/**
 * The name of a file that isn't the first of its name, as browsers write it: `a (1).txt`. One that is too long loses the
 * end of its words.
 */
export function numbered(whole: string, count: number): string {
  const { name, ext } = parse(whole);
  const end = (count === 0 ? '' : ` (${count})`) + ext;
  const start = Buffer.from(name).subarray(0, MAX_BYTES - Buffer.byteLength(end));
  // The last letter may have lost some of its bytes.
  return new TextDecoder().decode(start, { stream: true }) + end;
}
