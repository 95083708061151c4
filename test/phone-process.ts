import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { shellAt } from '../phone/call.ts';
import { until } from './browser.ts';
import { freePort, program } from './server-process.ts';

/** Starts the stand-in of the phone's shell. Files and keys stay when it is ended. */
export async function phoneProcess() {
  const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-phone-'));
  const port = await freePort();
  const url = `http://localhost:${port}`;
  const env = { OSTREL_PORT: String(port), OSTREL_DATA_DIR: dataDir };
  const phone = program(['--disable-warning=ExperimentalWarning', 'phone/main.ts'], env, url);
  await phone.start();
  const call = shellAt(url);
  return {
    pid: phone.pid,
    url,
    /** Holds the phone's folders, each by its name such as `DATA`. */
    dataDir,
    /** Calls a plug-in of the shell, or its `Simulation` of what goes wrong, see `phone/contract.ts`. */
    call,
    /** Waits until the next start of the app has its last state without the server, with this text in it. */
    async cached(text = '') {
      const read = (name: string) => readFile(join(dataDir, 'DATA/store-cache', name), 'utf8').catch(() => '');
      await until(async () => {
        const start = await read('start.json');
        return start !== '' && (start + (await read('changes'))).includes(text);
      });
    },
    async end() {
      await call('Simulation', 'killServer');
      await phone.kill();
      await rm(dataDir, { recursive: true, force: true });
    },
  };
}

export type PhoneProcess = Awaited<ReturnType<typeof phoneProcess>>;
