import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { serverProcess } from '../test/server-process.ts';
import { memoryOf, middle, type Rows } from './measure.ts';

const RUNS = 9;

/** The least that a local server can be: Node with its HTTP module and SQLite. */
const BARE = `
  require('node:sqlite');
  require('node:http').createServer().listen(0, '127.0.0.1', () => console.log('up'));`;

/** The time from starting the process to its first reply, and its memory then, against a bare Node server. */
export async function* measureServerStart(): Rows {
  const server = await serverProcess();
  const ours = { ms: [] as number[], mb: [] as number[] };
  const bare = { ms: [] as number[], mb: [] as number[] };
  for (let run = 0; run < RUNS; run++) {
    await server.kill();
    const start = performance.now();
    await server.start();
    ours.ms.push(performance.now() - start);
    ours.mb.push(memoryOf(server.pid()));

    const bareStart = performance.now();
    const child = spawn(process.execPath, ['-e', BARE], { stdio: ['ignore', 'pipe', 'inherit'] });
    await once(child.stdout, 'data');
    bare.ms.push(performance.now() - bareStart);
    bare.mb.push(memoryOf(child.pid!));
    child.kill();
  }
  await server.end();
  yield* [
    { what: 'server started to first reply', unit: 'ms', ours: middle(ours.ms), yardstick: middle(bare.ms) },
    { what: 'memory of a fresh server', unit: 'MB', ours: middle(ours.mb), yardstick: middle(bare.mb) },
  ];
}
