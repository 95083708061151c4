import { join } from 'node:path';

/**
 * The path of a program that comes with Windows. By its name alone it may not be found, since PATH may lack the system's
 * folder, and another program of that name may be.
 */
export const inSystem32 = (program: string) => join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', program);
