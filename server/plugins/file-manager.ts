import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Refused } from '../http.ts';

const PROGRAM =
  { win32: join(process.env.SystemRoot ?? 'C:\\Windows', 'explorer.exe'), darwin: 'open' }[
    process.platform as string
  ] ?? 'xdg-open';

/** Some keep running as long as their window is open. */
const FAILS_WITHIN_MS = 1500;

/** Opens a folder in the system's file manager. */
export async function openInFileManager(folder: string) {
  const opened = spawn(PROGRAM, [folder], { detached: true, stdio: 'ignore' });
  opened.unref();
  const ended = new Promise<string | null>((resolve) => {
    opened.once('error', () => resolve(`没能启动 ${PROGRAM}`));
    // Explorer reports 1 whatever happens.
    opened.once('exit', (code) =>
      resolve(code && process.platform !== 'win32' ? `${PROGRAM} 报告了错误 ${code}` : null),
    );
  });
  const problem = await Promise.race([ended, wait(FAILS_WITHIN_MS, null, { ref: false })]);
  if (problem) throw new Refused(500, 'NOT_OPENED', problem);
}
