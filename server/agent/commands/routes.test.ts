import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { AgentAccess } from '../../../common/agent-access.ts';
import type { AgentCommandReply, AgentCommandRequest } from '../../../common/protocol/agent.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { processesWith, SETSID } from '../../../test/processes.ts';
import { Refused } from '../../http.ts';
import { openLog } from '../../log/log.ts';
import { openConsents } from '../consents.ts';
import { openKnownFolders } from '../files/known-folders.ts';
import { commandRoutes } from './routes.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-commands-'));
const log = openLog({ directory: join(folder, 'logs'), level: 'CRITICAL', keys: () => null });
let stored: AgentAccess = 'full';

const app = new Hono().onError((error, c) =>
  error instanceof Refused ? c.json(error.body, error.status) : c.text(String(error), 500),
);
app.route(
  '/',
  commandRoutes({
    values: { part: () => JSON.stringify(stored) },
    consents: openConsents(),
    log,
    dataDir: join(folder, 'data'),
    programDir: join(folder, 'program'),
    workspace: join(folder, 'workspace'),
    home: folder,
    knownFolders: openKnownFolders(folder),
  }),
);
const server = createAdaptorServer({ fetch: app.fetch }) as Server;
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'));
afterAll(() => {
  server.closeAllConnections();
  server.close();
  log.close();
  rmSync(folder, { recursive: true });
});

async function ask(
  request: Partial<AgentCommandRequest>,
  { cookie = '', signal = null as AbortSignal | null } = {},
): Promise<AgentCommandReply> {
  const { port } = server.address() as AddressInfo;
  const reply = await fetch(`http://127.0.0.1:${port}${ROUTES.agentCommand}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', cookie },
    body: JSON.stringify({ access: 'full', ...request }),
    signal,
  });
  return reply.json();
}

test('the stricter level decides what is refused, asked, and run', async () => {
  const table = [
    ['off', 'echo hi', { ok: false, message: expect.stringContaining('关闭') }],
    ['strict', 'echo hi', { ok: false, needApproval: true, reasons: [], approvalToken: expect.any(String) }],
    ['auto', 'echo hi', { ok: true, text: 'hi\n' }],
    ['auto', 'rm -f x', { ok: false, needApproval: true, reasons: ['删除文件'] }],
    ['full', 'rm -f x', { ok: true, text: '' }],
  ] as const;
  for (const [level, command, reply] of table) {
    stored = 'full';
    expect(await ask({ access: level, command })).toMatchObject(reply);
    stored = level;
    expect(await ask({ command })).toMatchObject(reply);
  }
  stored = 'full';
});

test('a token lets the login that asked run that very command, once', async () => {
  const access = 'auto';
  const command = 'rm -f x; echo done';
  const mine = { cookie: 'ostrel_session=me' };
  const { approvalToken = '' } = await ask({ access, command }, mine);
  for (const [request, who] of [
    [{ access, command, approvalToken }, { cookie: 'ostrel_session=you' }],
    [{ access, command: `${command} `, approvalToken }, mine],
    [{ access, command: 'rm -f y', approvalToken }, mine],
  ] as const)
    expect(await ask(request, who)).toMatchObject({ ok: false, needApproval: true });
  expect(await ask({ access, command, approvalToken }, mine)).toEqual({ ok: true, text: 'done\n' });
  expect(await ask({ access, command, approvalToken }, mine)).toMatchObject({ ok: false, needApproval: true });
});

test.skipIf(process.platform === 'win32')('programs get the proxy’s password, and she doesn’t', async () => {
  vi.stubEnv('HTTPS_PROXY', 'http://me:pa55word@proxy:8080');
  const { text } = await ask({ access: 'auto', command: 'echo "$HTTPS_PROXY"; echo "$HTTPS_PROXY" | wc -c' });
  vi.unstubAllEnvs();
  expect(text).toMatch(/^http:\/\/me:\[已隐藏\]@proxy:8080\n *30\n$/);
});

test('one command at a time: none changes what another one was judged by', async () => {
  const command = 'echo a >> order; sleep 0.1; echo b >> order';
  const access = 'auto';
  await Promise.all([ask({ access, command }), ask({ access, command: 'rm x' }), ask({ access, command })]);
  expect(await ask({ access, command: 'cat order' })).toEqual({ ok: true, text: 'a\nb\na\nb\n' });
});

test('a command whose page has gone while it waited for its turn never runs', async () => {
  const access = 'auto';
  const page = new AbortController();
  const first = ask({ access, command: 'sleep 0.5' });
  await wait(100);
  const abandoned = ask({ access, command: 'echo > abandoned' }, { signal: page.signal }).catch(() => 'gone');
  await wait(100);
  page.abort();
  expect([await abandoned, (await first).ok]).toEqual(['gone', true]);
  expect(await ask({ access, command: 'ls abandoned' })).toMatchObject({ ok: false });
});

test('a failed command says what it printed and how it ended, and has no message', async () => {
  expect(await ask({ command: 'echo out; echo err >&2; echo more; exit 3' })).toEqual({
    ok: false,
    text: 'out\nerr\nmore\n（命令没有成功：退出码 3）',
  });
});

test.skipIf(process.platform === 'win32')(
  'a search for Chinese words in a file in GBK says why it finds nothing',
  async () => {
    writeFileSync(join(folder, 'a b.srt'), Buffer.from('d4bcbaba0a', 'hex'));
    const textOf = async (command: string) => (await ask({ command })).text;
    expect(await textOf("grep 约汉 '../a b.srt'")).toMatch(/^（没有找到）\n（注意：.*a b\.srt 是 GBK 编码/);
    for (const command of ["cat '../a b.srt'", "iconv -f gbk '../a b.srt' | grep 约汉"])
      expect(await textOf(command)).toBe('约汉\n');
    expect(await textOf("cp '../a b.srt' 旧.srt; mv 旧.srt 新.srt")).toBe('');
  },
);

test.skipIf(process.platform === 'win32')(
  'a command that misses a narrow blank in a name learns how to write it',
  async () => {
    writeFileSync(join(folder, 'Bild um 9.41\u202fAM.png'), 'x');
    const { ok, text } = await ask({ command: "cat '../Bild um 9.41 AM.png'" });
    const name = /这样写：(.*)）$/.exec(text!)?.[1];
    expect([ok, await ask({ command: `cat ${name}` })]).toEqual([false, { ok: true, text: 'x' }]);
  },
);

test('what no shell could run is refused at once', async () => {
  for (const command of ['', ' \n', 'ls\0', `${'a'.repeat(900_000)}\0\0`])
    expect(await ask({ command })).toMatchObject({ ok: false, code: 'BAD_REQUEST' });
});

const running = (mark: string) => processesWith(`sleep ${mark}`);

/** Commands that start `sleep`, each in another way. */
const CHILDREN = {
  plain: 'sleep N',
  'in the background': 'sleep N & sleep N & wait',
  'deaf to SIGTERM and SIGHUP': "trap '' TERM HUP INT; sleep N; sleep N",
  'in a session of its own': `${SETSID} sleep N`,
  'without its parent': `(${SETSID} sleep N &); sleep N`,
  'without the environment': `env -i ${SETSID} sleep N & wait`,
  'many, that start more': 'f() { while :; do sleep N & sleep 0.02; done; }; f & f & wait',
};

test.for(Object.entries(CHILDREN))('when the page goes, a child %s ends', async ([, command], { task }) => {
  const mark = `9${process.pid}${task.name.length}`;
  const page = new AbortController();
  const reply = ask({ command: command.replaceAll('N', mark) }, { signal: page.signal }).catch(() => 'gone');
  while (running(mark).length < 2) await wait(10);
  await wait(100);
  const stopped = performance.now();
  page.abort();
  while (running(mark).length > 0) await wait(1);
  expect(performance.now() - stopped).toBeLessThan(10_000);
  expect(await reply).toBe('gone');
});

test('a program that a finished command has left open goes on, and nobody waits for it', async () => {
  const mark = `8${process.pid}`;
  expect(await ask({ command: `sleep ${mark} & echo opened` })).toEqual({ ok: true, text: 'opened\n' });
  const [opened] = running(mark);
  process.kill(opened!);
  expect(existsSync(join(folder, 'workspace'))).toBe(true);
});
