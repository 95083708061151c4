/*
 * Tries the MCP routes as a page would use them: over HTTP, with programs that really start and
 * small HTTP servers on this machine. A test puts servers into the settings with `store`, asks a
 * route, and polls until the state, the reason shown or the number of running programs is as
 * expected. The tests share one folder, one database, one set of settings and one instance of the
 * routes, so their order matters. Whoever changes `agentAccess` has to set it back, and the test
 * that closes the shared routes comes last.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { text } from 'node:stream/consumers';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { AgentAccess } from '../../common/agent-access.ts';
import { parseJson } from '../../common/json.ts';
import { markOf, type McpServerConfig } from '../../common/mcp.ts';
import type { McpCallReply, McpStatusReply, McpTestReply, McpTool, McpToolsReply } from '../../common/protocol/mcp.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { ROOT } from '../../scripts/project.mjs';
import { processesWith } from '../../test/processes.ts';
import { openDatabase } from '../database.ts';
import { openEgress } from '../egress/egress.ts';
import { Refused } from '../http.ts';
import { openLog } from '../log/log.ts';
import { Values } from '../store/values.ts';
import { mcpRoutes } from './routes.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-mcp-'));
const log = openLog({ directory: join(folder, 'logs'), level: 'CRITICAL', keys: () => null });

/** A mark on the command line of every program that a test starts. */
const MARK = `mark-${process.pid}`;
/**
 * Counts a shell or child that carries the mark as well as the program itself, so two below means
 * a program with one companion.
 */
const running = () => processesWith(MARK).length;

const database = openDatabase(join(folder, 'data'));
const values = new Values(database);
let settings: { agentAccess?: AgentAccess; mcpServers: object[] } = { agentAccess: 'full', mcpServers: [] };
/**
 * Replaces `mcpServers` as a whole, while `agentAccess` stays until someone sets it again, even
 * from one test to the next.
 */
function store(changed: Partial<typeof settings>) {
  settings = { ...settings, ...changed };
  values.write({ data: { ostrel_open_settings: JSON.stringify(settings) } });
}

const app = new Hono().onError((error, c) =>
  error instanceof Refused ? c.json(error.body, error.status) : c.text(String(error), 500),
);
const mcp = mcpRoutes({ values, workspace: join(folder, 'workspace'), log, fetch: openEgress(() => []).fetch });
app.route('/', mcp.routes);
const server = createAdaptorServer({ fetch: app.fetch }) as Server;
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'));
// Ends the programs, but doesn't wait for that. A test that counts programs from its start has to
// wait for zero first.
afterEach(() => store({ mcpServers: [] }));
// The folder goes last, since it holds the database and the logs. Connections that are kept alive
// would hold up `server.close()`, so they are cut before.
afterAll(async () => {
  await mcp.close();
  server.closeAllConnections();
  server.close();
  database.close();
  log.close();
  rmSync(folder, { recursive: true });
});

async function ask<Reply>(route: string, body?: object, signal?: AbortSignal): Promise<Reply> {
  const { port } = server.address() as AddressInfo;
  const post = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
  return (await fetch(`http://127.0.0.1:${port}${route}`, { ...(body && post), signal })).json();
}
const askForTools = (query = '') => ask<McpToolsReply>(`${ROUTES.mcpTools}?access=full${query}`);
const call = (tool: string, args: object = {}, signal?: AbortSignal) =>
  ask<McpCallReply>(ROUTES.mcpCall, { access: 'full', server: 'small', tool, arguments: args }, signal);

const reasonShown = async () => (await ask<McpStatusReply>(ROUTES.mcpStatus)).servers[0]!.error;

/**
 * The habits follow the mark directly, so that `${MARK} silent` finds one kind of program. `more`
 * comes last and may replace `args`, mark included; `running` doesn't count such a program.
 */
const small = (habits: string[] = [], more: Partial<McpServerConfig> = {}) => ({
  id: 'small',
  command: process.execPath,
  args: [join(ROOT, 'test/mcp-server.mjs'), MARK, ...habits],
  enabled: true,
  ...more,
});

test('a program is started, called, started again after a crash, and ends when it is removed', async () => {
  store({ mcpServers: [small(['child', 'stubborn'])] });
  const tools = async () => (await askForTools()).servers![0]!.tools.map(({ name }) => name);
  await expect.poll(tools).toEqual(expect.arrayContaining(['echo', 'environment', 'heard']));
  expect(await call('echo', { text: '你好' })).toEqual({ ok: true, text: '你好' });
  expect(await call('fail')).toMatchObject({ ok: false, text: expect.stringContaining('no such page') });
  expect((await call('die')).message).toBe('「small」没有完成：它自己退出了（退出码 4）');
  expect((await call('echo', { text: 'again' })).text).toContain('again');
  // The program and its child. A third would be the child of the program that has crashed, which
  // must end with it.
  expect(running()).toBe(2);
  store({ mcpServers: [small([], { enabled: false })] });
  await expect.poll(running).toBe(0);
  expect((await call('echo')).message).toContain('已经停用');
});

// `silent` keeps the program from answering, so each act meets it while it still starts.
test.for<[string, () => void]>([
  ['removed', () => store({ mcpServers: [] })],
  ['changed', () => store({ mcpServers: [small(['silent', 'other'], { enabled: false })] })],
  ['forgotten with all settings', () => values.write({ data: { ostrel_open_settings: null }, parts: true })],
  ['kept from everything', () => store({ agentAccess: 'off' })],
])('a program that is %s while it starts ends at once', async ([, act]) => {
  store({ mcpServers: [small(['silent', 'child'])] });
  const tools = askForTools();
  await expect.poll(running).toBe(2);
  act();
  await expect.poll(running).toBe(0);
  expect((await tools).servers).toEqual([]);
  // Writes all settings again: the third row has cleared them without `store`, and the fourth has
  // changed the level, which `afterEach` leaves alone.
  store({ agentAccess: 'full' });
});

// The times lie on both sides of the 3000 ms that program.ts grants a program that has answered:
// 1000 fits, while 4000 doesn't and needs the two minutes of one that may still be installing.
test.for<[string, string[], number]>([
  ['runs', [], 1000],
  // Such as npx, which first finishes what it installs.
  ['has never answered', ['silent'], 4000],
])('a program that %s has time to tidy up, though what has started it ends at once', async ([, habits, time]) => {
  const TIDIED = join(folder, `tidied-${time}`);
  const { command, args, ...rest } = small(['stubborn', ...habits], { env: { TIDIED, TIDY_MS: String(time) } });
  // The shell plays the package runner: `$0` is the command and `$@` are its arguments. With
  // `exit` still to come, the shell can't put the program in its own place, so two processes run.
  store({ mcpServers: [{ ...rest, command: 'sh', args: ['-c', '"$0" "$@"; exit', command, ...args] }] });
  void askForTools();
  const state = async () => (await ask<McpStatusReply>(ROUTES.mcpStatus)).servers[0]?.state;
  // Has to be reached before the server is removed, since the program's first answer decides how
  // long it may take to end.
  await expect.poll(state).toBe(habits.length > 0 ? 'starting' : 'ready');
  await expect.poll(running).toBe(2);
  store({ mcpServers: [] });
  await expect.poll(running).toBe(0);
  expect(existsSync(TIDIED)).toBe(true);
});

test('connecting anew leaves a program alone that is still starting', async () => {
  // Those of the tests before may still be ending.
  await expect.poll(running).toBe(0);
  store({ mcpServers: [small(['silent']), small(['other'], { id: 'other' })] });
  void askForTools();
  const states = async () => (await ask<McpStatusReply>(ROUTES.mcpStatus)).servers.map(({ state }) => state);
  await expect.poll(states).toEqual(['starting', 'ready']);
  await expect.poll(() => processesWith(`${MARK} silent`)).toHaveLength(1);
  const [starting] = processesWith(`${MARK} silent`);
  // An empty body names no server. The one that was ready goes, and the same process id as before
  // shows that the other wasn't ended and started anew.
  await ask(ROUTES.mcpStop, {});
  await expect.poll(running).toBe(1);
  expect([processesWith(MARK), await states()]).toEqual([[starting], ['starting']]);
});

test.for([
  ['the program', `Cannot find package 'zod' imported from ${folder}/_npx/a3241bba59c344f5/node_modules/a/index.js`],
  ['npx', `npm error Invalid Version: \nnpm error A complete log of this run can be found in: ${folder}/_logs/1.log`],
])('half a package, which npx has left, is installed anew when %s complains', async ([, words]) => {
  // `removePackage` finds the folder by a hash of the package's name, so this name and the one in
  // `args` belong together. The path of the cache is taken from the complaint, up to `_npx` or
  // `_logs`, which gives `folder` in both rows.
  const BROKEN_PACKAGE = join(folder, '_npx/a3241bba59c344f5');
  mkdirSync(join(BROKEN_PACKAGE, 'node_modules'), { recursive: true });
  store({ mcpServers: [small(['@modelcontextprotocol/server-filesystem', words!], { env: { BROKEN_PACKAGE } })] });
  // One call is enough: the repair and the second start happen before it is answered.
  expect((await call('echo', { text: 'whole' })).text).toBe('whole');
});

test.for<[string, Partial<McpServerConfig>, string]>([
  ['crashes', small(['crashes']), '它自己退出了（退出码 3）。它最后说：Error: ••• is wrong'],
  [
    'can’t be had',
    small([], { args: ['-e', 'console.error("npm error code E404"); process.exit(1)'] }),
    '没有这个程序包，请检查 args 里的包名',
  ],
  ['closes its output', small(['mute', 'silent', 'stubborn']), '它不再接收或回答消息，已经停止'],
  ['never stops writing', small(['floods', 'silent']), '输出的不是 MCP 消息'],
  ['is not there', small([], { command: 'no-such-program' }), '找不到程序 no-such-program。请先装好它'],
  ['has its arguments in its name', small([], { command: 'npx -y some' }), '参数写进 args'],
  ['should run in a missing folder', small([], { cwd: '/no/such/folder' }), '没有文件夹 /no/such/folder'],
])('a program that %s is explained', async ([, config, reason]) => {
  // The key has a slash and characters beyond ASCII, and still has to be masked whole in what the
  // crashing program says.
  store({ mcpServers: [{ ...config, env: { API_TOKEN: 'sk-secret/中文' } }] });
  expect((await askForTools()).servers).toMatchObject([{ ok: false, tools: [] }]);
  await expect.poll(reasonShown).toContain(reason);
  await expect.poll(running).toBe(0);
});

test('programs that babble, complain without end, or answer at length do their work', async () => {
  store({ mcpServers: [small(['babbles', 'complains'])] });
  expect((await call('echo', { text: 'hi' })).text).toContain('hi');
  // The limit is 10 * 1024 * 1024 = 10,485,760 bytes. An answer of a million characters gets
  // through and is cut for the model, with a note of its full length; eleven million end the
  // program, even at one byte each.
  const { text = '' } = await call('long', { length: 1_000_000 });
  expect(text.length).toBeLessThan(50_200);
  expect(text).toContain('全文有 1000000 个字符');
  expect((await call('long', { length: 11_000_000 })).message).toContain('超过 10 MB');
});

test("a program has the user's environment and its own variables, but nothing of this server's", async () => {
  vi.stubEnv('UV_INDEX_URL', 'https://mirror.example');
  vi.stubEnv('OSTREL_PORT', '1234');
  store({ mcpServers: [small([], { env: { API_TOKEN: 'mine' } })] });
  const environment = parseJson((await call('environment')).text!);
  expect(environment).toMatchObject({ UV_INDEX_URL: 'https://mirror.example', API_TOKEN: 'mine' });
  expect(environment).not.toHaveProperty('OSTREL_PORT');
  vi.unstubAllEnvs();
});

test('a program starts where nobody has left anything for it, and still finds the workspace', async () => {
  const workspace = join(folder, 'workspace');
  rmSync(workspace, { recursive: true, force: true });
  const start = async (args: string[], cwd = '') => {
    store({ mcpServers: [small(args, { cwd })] });
    const { text, message } = await call('start');
    return text ? parseJson(text) : message;
  };
  // Paths that begin with a dot go to the workspace, so `../x` ends up beside it in `folder`. `~`
  // becomes the home folder, also after `--db=`. The last two could be a package and a switch, and
  // stay as they are.
  const given = ['.', './notes', '--dir=../x', '~/a.db', '--db=~/a.db', '@scope/server', '-y'];
  const inHome = join(homedir(), 'a.db');
  const inWorkspace = [workspace, join(workspace, 'notes'), `--dir=${join(folder, 'x')}`];
  const found = [...inWorkspace, inHome, `--db=${inHome}`, '@scope/server', '-y'];
  expect(await start(given)).toEqual([parse(folder).root, MARK, ...found]);
  // Once such a file exists, the bare name could mean it, and the start is refused with the full
  // path as advice.
  writeFileSync(join(workspace, 'data.db'), '');
  expect(await start(['--db=data.db'])).toContain(`请写出完整路径：${join(workspace, 'data.db')}`);
  // With a `cwd` given, `.` and bare names reach the program as written. A process reports its
  // folder with links resolved, and the temporary folder may lie behind one, hence `realpathSync`.
  expect(await start(['.', 'data.db'], workspace)).toEqual([realpathSync(workspace), MARK, '.', 'data.db']);
});

test('a result doesn’t quote the user’s key', async () => {
  store({ mcpServers: [small([], { env: { AMAP_MAPS_API_KEY: 'abc123' } })] });
  const { text } = await call('echo', { text: 'https://a.cn/v3/weather?key=abc123&city=北京 failed' });
  expect(text).toBe('https://a.cn/v3/weather?key=•••&city=北京 failed');
});

test('a call tells of the tools that the server has learnt meanwhile, unless the page knows them', async () => {
  store({ mcpServers: [small()] });
  const { tools } = (await askForTools()).servers![0]!;
  // Sends a mark of the tools that the page knows, not the list itself. The reply brings the tools
  // along when that mark no longer fits.
  const callKnowing = (known: McpTool[] | undefined, tool: string) =>
    ask<McpCallReply>(ROUTES.mcpCall, { access: 'full', server: 'small', tool, known: known && markOf(known) });
  expect(await callKnowing(tools, 'heard')).not.toHaveProperty('tools');
  const learnt = await callKnowing(tools, 'learn');
  expect(learnt.tools).toEqual([...tools, expect.objectContaining({ name: 'learnt' })]);
  expect(await callKnowing(learnt.tools, 'learnt')).not.toHaveProperty('tools');
  expect(await callKnowing(tools, 'heard')).toHaveProperty('tools');
});

test('a tool learns that the page has dropped its call', async () => {
  store({ mcpServers: [small()] });
  await askForTools();
  const left = new AbortController();
  const waiting = call('wait', {}, left.signal);
  // Watches for the rejection from the start, so that it has a handler whenever it comes.
  const isDropped = expect(waiting).rejects.toThrow('aborted');
  const heard = async () => (await call('heard')).text;
  // The abort has to wait until the program has the call, or there would be nothing for it to
  // cancel.
  await expect.poll(heard).toMatch(/wait$/);
  left.abort();
  await isDropped;
  await expect.poll(heard).toMatch(/wait,cancelled$/);
});

test('one server that hangs holds up nobody, and the page hears of each change', async () => {
  store({ mcpServers: [small(), small(['silent'], { id: 'dead' })] });
  // An empty `known` is answered while both servers still start. Later requests carry the state of
  // the last answer, so that the list can wait for a change.
  const first = await askForTools('&known=');
  expect(first.servers).toMatchObject([
    { id: 'small', starting: true },
    { id: 'dead', starting: true },
  ]);
  let second = first;
  // A busy machine takes longer to start a program than the list waits.
  while (!second.servers![0]!.ok) second = await askForTools(`&known=${second.state}`);
  expect(second.servers).toMatchObject([{ id: 'small' }, { id: 'dead', ok: false, starting: true }]);
  const third = askForTools(`&known=${second.state}`);
  store({ mcpServers: [small()] });
  expect((await third).servers).toMatchObject([{ id: 'small', ok: true }]);
});

test('a page that waits for a server goes on waiting when another page has it connect anew', async () => {
  store({ mcpServers: [small(['silent'])] });
  const { state } = await askForTools('&known=');
  const waiting = askForTools(`&known=${state}`);
  await expect.poll(running).toBe(1);
  await ask(ROUTES.mcpStop, { server: 'small' });
  const stopped = await waiting;
  // The stop mustn't look like a failure: the page is told that the server is starting, and asks
  // again below with the new state.
  expect(stopped.servers).toMatchObject([{ id: 'small', starting: true }]);
  void askForTools(`&known=${stopped.state}`);
  await expect
    .poll(async () => (await ask<McpStatusReply>(ROUTES.mcpStatus)).servers)
    .toMatchObject([{ state: 'starting' }]);
});

test('a test follows the level, keeps nothing, and ends its program', async () => {
  const test = () => ask<McpTestReply>(ROUTES.mcpTest, { access: 'full', server: small() });
  // `JSON.stringify` leaves out what is undefined, so no level is stored at all.
  store({ agentAccess: undefined });
  expect(await test()).toMatchObject({
    ok: true,
    serverInfo: { name: 'small' },
    tools: expect.arrayContaining(['echo']),
  });
  expect((await ask<McpStatusReply>(ROUTES.mcpStatus)).servers).toEqual([]);
  await expect.poll(running).toBe(0);
  store({ agentAccess: 'off' });
  // No consent would help while access is off, so neither reply may ask for one. `call` has to
  // meet the level before it notices that no server is stored.
  for (const refused of [await test(), await call('echo')]) {
    expect(refused).toMatchObject({ ok: false, code: 'ACCESS_OFF' });
    expect(refused).not.toHaveProperty('needApproval');
  }
  // Not polled: the refusal has to come before a program starts, not end one afterwards.
  expect(running()).toBe(0);
  store({ agentAccess: 'full' });
});

test('at the level "strict" each call is put to the user, unless it would fail anyway', async () => {
  store({ agentAccess: 'strict' });
  store({ mcpServers: [small()] });
  const asked = await call('echo', { text: 'hi' });
  expect(asked).toMatchObject({ ok: false, needApproval: true });
  const again = (text: string) =>
    ask<McpCallReply>(ROUTES.mcpCall, {
      access: 'full',
      server: 'small',
      tool: 'echo',
      arguments: { text },
      approvalToken: asked.approvalToken,
    });
  // Other arguments need a consent of their own. Trying them doesn't use up the one for `hi`,
  // which then serves exactly once.
  expect(await again('other')).toMatchObject({ needApproval: true });
  expect(await again('hi')).toMatchObject({ ok: true });
  const next = await again('hi');
  expect(next).toMatchObject({ needApproval: true });
  // The consent was for another program.
  store({ mcpServers: [small(['changed'])] });
  // `again` reads the token from `asked` at each call, so an unused one goes along here. What no
  // longer fits is the program.
  asked.approvalToken = next.approvalToken;
  expect(await again('hi')).toMatchObject({ needApproval: true });
  await expect.poll(running).toBe(0);
  store({ mcpServers: [] });
  expect((await call('echo')).needApproval).toBeUndefined();
  store({ agentAccess: 'full' });
});

/** A server at an address. It remembers the requests that it gets. */
async function remote(answer: (body: any, session?: string) => [status: number, type: string, body?: unknown]) {
  const heard: { method: string; token?: string; asked: string }[] = [];
  const http = createServer(async (incoming, response) => {
    const body = parseJson(await text(incoming));
    const { authorization: token, 'mcp-session-id': session } = incoming.headers as Record<string, string>;
    heard.push({ method: incoming.method!, token, asked: body?.method });
    // Messages come by POST. With 405, a server of this kind says that it offers no stream on GET.
    const [status, type, reply] = incoming.method === 'POST' ? answer(body, session) : [405, ''];
    const more = status === 307 ? { location: type } : { 'content-type': type, 'mcp-session-id': SESSIONS.at(-1) };
    response.writeHead(status, more).end(typeof reply === 'string' ? reply : JSON.stringify(reply));
  });
  await once(http.listen(0, '127.0.0.1'), 'listening');
  remotes.push(http);
  return { heard, url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp` };
}
const remotes: Server[] = [];
/**
 * The last one is valid. A test that adds another makes the server forget the one before.
 */
const SESSIONS = ['first'];
afterAll(() => remotes.forEach((http) => http.close()));

const at = (url: string, token = 'Bearer sk-secret-1') => [
  { id: 'small', url, headers: { Authorization: token }, enabled: true },
];

function speak({ id, method, params }: any): [status: number, type: string, body?: unknown] {
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'r', version: '1' },
    },
    'tools/list': {
      tools: [
        { name: 'plain', inputSchema: { type: 'object', properties: { a: { type: 'string' } }, required: ['a'] } },
        { name: 'none' },
        { name: 'odd', description: 7, inputSchema: { anyOf: [{ type: 'object' }], properties: [] } },
        { title: 'nameless' },
      ],
    },
    'tools/call': { content: [{ type: 'text', text: 'done' }, { type: 'hologram' }, null] },
  };
  // Without an id it is a notification, which is accepted with 202 and gets no answer.
  if (id === undefined) return [202, ''];
  const message = { jsonrpc: '2.0', id, result: results[method] };
  // Most servers answer with a stream of events.
  return method === 'tools/call'
    ? [200, 'text/event-stream', `event: message\ndata: ${JSON.stringify(message)}\n\n`]
    : [200, 'application/json', message];
}

test('a server at an address gets its headers, and a new session when it has forgotten the last', async () => {
  const { url, heard } = await remote((body, session) =>
    body.method !== 'initialize' && session !== SESSIONS.at(-1) ? [404, 'text/plain', 'no session'] : speak(body),
  );
  store({ mcpServers: at(url) });
  const { servers } = await askForTools();
  // One odd schema would make providers refuse all tools.
  const empty = { type: 'object', properties: {} };
  expect(servers![0]!.tools).toMatchObject([
    { name: 'plain', inputSchema: { type: 'object', properties: { a: { type: 'string' } }, required: ['a'] } },
    { name: 'none', inputSchema: empty },
    { name: 'odd', inputSchema: empty },
  ]);
  // `toMatchObject` would let a leftover `anyOf` pass, so the odd schema is compared in full.
  expect(servers![0]!.tools[2]!.inputSchema).toEqual(empty);
  // From here on the server answers 404 to the old session. The call has to open a new one by
  // itself, hence the two `initialize` below. Of its content, the `null` leaves no trace in the
  // text.
  SESSIONS.push('second');
  expect((await call('plain')).text).toMatch(/done\n\n（这里有一份「hologram」/);
  expect(heard.filter(({ asked }) => asked === 'initialize').length).toBe(2);
  expect(new Set(heard.map(({ token }) => token))).toEqual(new Set(['Bearer sk-secret-1']));
});

test('whoever answers at an address without being an MCP server is explained, and no key gets elsewhere', async () => {
  // Speaks MCP properly, so a redirect that was followed would succeed, and would show up in
  // `heard`.
  const elsewhere = await remote(speak);
  const reasons: [answer: [number, string, unknown?], reason: string][] = [
    [
      [401, 'text/plain', 'unknown key sk-secret-1'],
      'HTTP 401）。请在 headers 里填好它要的密钥，例如 Authorization。它的回答：unknown key •••',
    ],
    [[307, elsewhere.url], `它转到了 ${elsewhere.url}。`],
    [[200, 'text/html', '<p>hello'], '而是一个网页'],
    [[405, 'text/plain'], '只支持旧式 SSE 的服务器不能用'],
  ];
  for (const [answer, reason] of reasons) {
    const { url } = await remote(() => answer);
    store({ mcpServers: at(url) });
    await askForTools();
    await expect.poll(reasonShown).toContain(reason);
  }
  expect(elsewhere.heard).toEqual([]);
});

test.for([
  ['answer', 'application/json', `${' '.repeat(99)}\n`],
  ['event', 'text/event-stream', `data: ${'x'.repeat(99)}\r\n`],
])('an %s without end is not collected', async ([, type, line]) => {
  const endless = createServer((_, response) => {
    response.writeHead(200, { 'content-type': type });
    // Writes about 1 MB at a time, and more once that is through, until the client hangs up and
    // `failure` is set. Blanks alone never complete a JSON value, and without an empty line the
    // event never ends, so it takes the limit to stop either.
    const more = (failure?: Error | null) => failure || response.write(line!.repeat(10_000), more);
    more();
  });
  remotes.push(endless);
  await once(endless.listen(0, '127.0.0.1'), 'listening');
  store({ mcpServers: at(`http://127.0.0.1:${(endless.address() as AddressInfo).port}/`) });
  await askForTools();
  await expect.poll(reasonShown).toContain('超过 10 MB');
});

test('a stream may be of any length, since each of its events counts by itself', async () => {
  // Twelve events of about 1 MB each exceed 10 MB together, though none does alone.
  const news = { jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', data: 'x'.repeat(1e6) } };
  const { url } = await remote((body) => {
    const [status, type, reply] = speak(body);
    const isStream = type === 'text/event-stream';
    return [status, type, isStream ? `data: ${JSON.stringify(news)}\r\n\r\n`.repeat(12) + String(reply) : reply];
  });
  store({ mcpServers: at(url) });
  expect(await call('plain')).toMatchObject({ ok: true });
});

// `localhost:3001/mcp` parses as a URL with the scheme `localhost:`, so parsing alone wouldn't
// refuse it. The third row fails before anything is sent, as a header can't hold such characters.
test.for([
  ['localhost:3001/mcp', 'Bearer x', '要以 http:// 或 https:// 开头'],
  ['http://[', 'Bearer x', '要以 http:// 或 https:// 开头'],
  ['http://127.0.0.1:9/mcp', 'Bearer 密钥', '请求头「Authorization」'],
  ['http://127.0.0.1:4/mcp', 'Bearer x', '没有程序在听'],
])('what the user has typed wrong is explained: %s %s', async ([url, token, reason]) => {
  store({ mcpServers: at(url!, token) });
  await askForTools();
  await expect.poll(reasonShown).toContain(reason);
});

test("a program that the system can't end doesn't keep the server from closing", async () => {
  store({ mcpServers: [small(['stubborn'])] });
  // An instance of its own, since closing the shared one would leave nothing for the test after
  // this.
  const own = mcpRoutes({ values, workspace: join(folder, 'workspace'), log, fetch: openEgress(() => []).fetch });
  await own.routes.request(`${ROUTES.mcpTools}?access=full`);
  // With `kill` faked, no signal sent by it reaches the program, which also goes on when its input
  // is closed. `close` completes all the same, because each of its waits for the end is bounded by
  // a timer.
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true);
  await own.close();
  kill.mockRestore();
  const left = processesWith(MARK);
  expect(left).toHaveLength(1);
  process.kill(left[0]!, 'SIGKILL');
  await expect.poll(running).toBe(0);
});

test('when the server closes, nothing is left, and nothing starts any more', async () => {
  store({ mcpServers: [small(['child', 'stubborn'])] });
  await askForTools();
  await mcp.close();
  // Not polled: `close` may complete only once the programs have ended.
  expect(running()).toBe(0);
  // The settings still name the server, but closed routes list none. A test placed after this one
  // couldn't use `mcp` any more; `afterAll` merely closes it a second time.
  expect((await askForTools()).servers).toEqual([]);
});
