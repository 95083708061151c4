import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

/**
 * The path of a program that comes with Windows. By its name alone it may not be found, since PATH may lack the system's
 * folder, and another program of that name may be.
 */
export const inSystem32 = (program: string) => join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', program);

/** What a program of the system prints; empty if it fails, takes too long, or may not run, as companies decide. */
export async function outputOf(program: string, ...args: string[]): Promise<string> {
  try {
    const { stdout } = await promisify(execFile)(program, args, { timeout: 5000, windowsHide: true });
    return stdout.trim();
  } catch {
    return '';
  }
}
