/*
 * Tests the MCP settings page and the tools offered to the model as a whole, with a stub in place
 * of fetch. A test sets the fates of its servers, changes the settings, and then reads cards,
 * dialogs, the hint and the offered operations. The stub works out its answers from those fates
 * and from the page's own settings at the moment it replies. The page is started once for all
 * tests, so beforeEach has to bring the shared state back. Most checks wait, because the page
 * changes only after an answer has come.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type McpServerConfig, mcpServersOf } from '../../../../common/mcp.ts';
import { serverReached } from '../../../platform/store/index.ts';
import { learnTerms, NOTHING_KNOWN } from '../../../providers/chat/terms.ts';
import { activeChatSettings } from '../../../providers/models/pairs.ts';
import { settingsSections } from '../../../settings/frame/sections.ts';
import { state } from '../../../state/app-state.ts';
import { persistSettings } from '../../../state/settings/index.ts';
import { openOverlay } from '../../../state/view.ts';
import { elements } from '../../../ui/elements.ts';
import { OstrelOps } from '../../ops.ts';
import { AgentRun } from '../../run.ts';
import { startMcp } from './index.ts';
import { askForMissingTools, OstrelMcp } from './registration.ts';

/**
 * By id: how many tools an MCP server has, or why it doesn't start. A server that is missing here is still starting.
 */
const fates = new Map<string, number | string>();
/** The servers that write 5000 characters about each of their tools. */
const talkative = new Set<string>();
/**
 * While this is false, requests fail as fetch does without a connection, but they are still
 * recorded in "asked".
 */
let isUp = true;
/**
 * What held requests wait for. It is replaced with each piece of news, so a later request waits
 * for the next one.
 */
let arrived = Promise.withResolvers<void>();
/** The page's requests, as "tools", "test {…}" and the like. */
const asked: string[] = [];

/**
 * The fate is set before the promise resolves, since woken requests read it afterwards. A test
 * that calls fates.set alone wakes no held request.
 */
function settle(id: string, fate: number | string) {
  fates.set(id, fate);
  arrived.resolve();
  arrived = Promise.withResolvers();
}

async function answer(address: string, { body, signal }: RequestInit = {}): Promise<Response> {
  const { pathname, searchParams } = new URL(address, location.origin);
  const route = pathname.replace('/api/mcp/', '');
  // Questions for the status are left out: how many there are depends on timing, and tests compare
  // this list exactly.
  if (route !== 'status') asked.push([route, body].filter(Boolean).join(' '));
  if (!isUp) throw new TypeError('Failed to fetch');
  // A request that names a known state is answered once there is news.
  if (searchParams.get('known')) await arrived.promise;
  // The page may have given up while the request was held. It then has to fail like a real aborted
  // fetch instead of delivering an answer.
  signal?.throwIfAborted();
  const running = state.settings.mcpServers.filter(({ enabled }) => enabled);
  const servers = running.map(({ id, name }) => {
    const fate = fates.get(id);
    const inputSchema = { type: 'object', title: talkative.has(id) ? 'x'.repeat(5000) : '' };
    // A reason or a missing fate becomes NaN and so no tools, while a fate of 2 gives t1 and t2.
    const tools = Array.from({ length: Number(fate) || 0 }, (_, index) => ({ name: `t${index + 1}`, inputSchema }));
    return { id, name, ok: typeof fate === 'number', tools, ...(fate === undefined && { starting: true }) };
  });
  const states = servers.map(({ id, ok, starting, tools }) => {
    const error = ok || starting ? '' : fates.get(id);
    return { id, state: ok ? 'ready' : starting ? 'starting' : 'error', tools: tools.length, error };
  });
  // The answer to a call brings a list of tools although the call itself fails. "learnt" appears
  // in no other answer, so a test can tell where it came from.
  const tools = [{ name: 't1' }, { name: 'learnt' }];
  if (route === 'call') return Response.json({ ok: false, text: '先登录', tools });
  if (route === 'test') return Response.json({ ok: true, serverInfo: { name: 'fs' }, tools: ['read', 'write'] });
  // The number of fates serves as the state. Even "0" is a text that isn't empty, so a request
  // that names it is held, too.
  return Response.json({ ok: true, state: String(fates.size), servers: route === 'status' ? states : servers });
}

// The stub has to be there before startMcp, which asks for the tools at once. startMcp also adds
// listeners, so a second call would make the page react twice.
beforeAll(() => {
  vi.stubGlobal('fetch', answer);
  openOverlay('settings');
  startMcp();
});

// "asked" is emptied last, because changing the servers can itself cause requests. "talkative"
// keeps its id, which no other test uses.
beforeEach(async () => {
  fates.clear();
  isUp = true;
  Object.assign(state.settings, { agentAccess: 'strict' });
  await setServers();
  asked.length = 0;
});

const server = (id: string, rest: Partial<McpServerConfig> = {}) => ({ id, command: 'run', enabled: true, ...rest });

/** Changes the list of servers as another device would. */
async function setServers(...servers: ReturnType<typeof server>[]) {
  state.settings.mcpServers = mcpServersOf(servers);
  persistSettings();
  // Only the number of cards is awaited. If the new list is as long as the old one, this is met at
  // once, so tests wait for the text of the cards themselves.
  await vi.waitFor(() => expect(cards().length).toBe(servers.length));
}

const words = (element: Element | null | undefined) => element?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const articles = () => [...document.querySelectorAll('#mcpList article')];
const cards = () =>
  articles().map((card) => `${words(card.querySelector('.chip'))}: ${words(card.querySelector('p'))}`);
const press = (id: string, title: string) =>
  articles()
    .find((card) => words(card.querySelector('.chip')) === id)!
    .querySelector<HTMLElement>(`[title="${title}"]`)!
    .click();
const offered = () => OstrelOps.availableOps().map(({ tool }) => tool.replace('mcp__', ''));
const hint = () => words(document.getElementById('mcpHint'));

const field = () => elements.customModalInput as HTMLTextAreaElement;
/**
 * Waits until a dialog with this title is fully open and gives its message. Two dialogs with the
 * same title can't be told apart here; their messages have to be compared.
 */
const dialog = (title: string) =>
  vi.waitFor(() => {
    expect(elements.customModal!.className).not.toMatch(/hidden|out/);
    expect(elements.customModalTitle!.textContent).toBe(title);
    return elements.customModalMessage!.textContent;
  });

async function add(text: string) {
  document.getElementById('mcpAddBtn')!.click();
  await dialog('添加 MCP 服务器');
  field().value = text;
  elements.customModalConfirmBtn!.click();
}

// "asked" doesn't record the status, so this proves only that nobody asks for tools or makes a
// call.
test('without a tool server, nobody is asked for tools', async () => {
  expect(await OstrelMcp.registerMcpOps()).toMatchObject({ ok: true, count: 0 });
  await setServers(server('off', { enabled: false }));
  expect(asked).toEqual([]);
  expect(cards()).toEqual(['off: 已停用']);
});

// U+202E makes the text after it run from right to left, so "fr- mr" would look like "rm -rf". The
// card has to show the character as an escape.
test('a command can’t be turned round on its card', async () => {
  await setServers(server('off', { enabled: false, command: 'npx', args: ['\u202efr- mr'] }));
  expect(words(articles()[0]!.querySelector('code'))).toBe('npx \\u{202e}fr- mr');
});

test('a server that hangs holds up nobody, and joins when it is there', async () => {
  fates.set('fast', 2).set('dead', '没有这个程序');
  await setServers(server('slow'), server('fast'), server('dead'));
  await vi.waitFor(() => expect(offered()).toEqual(['fast__t1', 'fast__t2']));
  await vi.waitFor(() =>
    expect(cards()).toEqual(['slow: 正在启动…', 'fast: 已连接 · 2 个工具', 'dead: 起不来：没有这个程序']),
  );
  press('fast', '启用 / 停用这台 MCP 服务器');
  // Read without waiting: the tools and the card must follow the switch at once, not after the
  // next answer.
  expect([offered(), cards()[1]]).toEqual([[], 'fast: 已停用']);
  // settle wakes only requests that are already held. The page has to have asked again before the
  // news comes, or it would miss it.
  await vi.waitFor(() => expect(asked.length).toBe(4));
  settle('slow', 1);
  await vi.waitFor(() => expect([offered(), cards()[0]]).toEqual([['slow__t1'], 'slow: 已连接 · 1 个工具']));
});

test('what a server has learnt by a call is on offer in the next step, without another question', async () => {
  fates.set('files', 1).set('web', 1);
  await setServers(server('files'), server('web'));
  await vi.waitFor(() => expect(offered()).toEqual(['files__t1', 'web__t1']));
  asked.length = 0;
  const run = new AgentRun({ conversationId: 'c', messageId: '' });
  // The result of the call carries the new list of tools. The offer is read straight afterwards,
  // and the only recorded request is the call, so nothing else can have brought "learnt".
  await OstrelOps.invoke('mcp__files__t1', {}, { run, row: null });
  expect(offered()).toEqual(['files__t1', 'files__learnt', 'web__t1']);
  expect(asked).toEqual([expect.stringMatching(/^call /)]);
});

test('a tool that the chat model’s service doesn’t take is named beside its server', async () => {
  const refusedTools = new Set(['mcp__files__t2']);
  learnTerms(activeChatSettings(), false, { ...NOTHING_KNOWN, refusedTools });
  fates.set('files', 3);
  await setServers(server('files'));
  // The count stays at 3, because the server does have the tool; only the model's service refuses
  // it.
  await vi.waitFor(() => expect(cards()).toEqual(['files: 已连接 · 3 个工具，现在的对话模型用不了其中的 t2']));
});

test('after a question that has failed, the next message asks again', async () => {
  fates.set('files', 1);
  isUp = false;
  await setServers(server('files'));
  expect(await OstrelMcp.registerMcpOps()).toMatchObject({ ok: false });
  isUp = true;
  askForMissingTools();
  await vi.waitFor(() => expect(offered()).toEqual(['files__t1']));
  asked.length = 0;
  // All tools are known by now, so a second call has nothing to ask for.
  askForMissingTools();
  expect(asked).toEqual([]);
});

test('whoever comes back to the page reads that a server has ended meanwhile', async () => {
  fates.set('files', 1);
  await setServers(server('files'));
  await vi.waitFor(() => expect(cards()).toEqual(['files: 已连接 · 1 个工具']));
  // Set without settle, so no held request brings the news. The page learns it only because
  // choosing the tab makes it ask.
  fates.set('files', '它自己退出了');
  settingsSections.tabChosen.call();
  await vi.waitFor(() => expect(cards()).toEqual(['files: 起不来：它自己退出了']));
});

test('a start that another page has asked for is followed to its end', async () => {
  fates.set('files', '没有回答');
  await setServers(server('files'));
  await vi.waitFor(() => expect(cards()).toEqual(['files: 起不来：没有回答']));
  fates.delete('files');
  settingsSections.tabChosen.call();
  await vi.waitFor(() => expect(cards()).toEqual(['files: 正在启动…']));
  // Nothing wakes the page here either, and the tab isn't chosen again: while a server is
  // starting, the page has to go on asking by itself.
  fates.set('files', '还是没有回答');
  await vi.waitFor(() => expect(cards()).toEqual(['files: 起不来：还是没有回答']));
});

// Small servers get all their tools first, wherever they stand in the list: 100 - 3 - 2 leaves 95
// for the huge one.
test('a server with a thousand tools does not make providers refuse them all, and the cards tell what is left out', async () => {
  fates.set('small', 3).set('huge', 1000).set('last', 2);
  await setServers(server('small'), server('huge'), server('last'));
  await vi.waitFor(() => expect(offered().length).toBe(100));
  await vi.waitFor(() =>
    expect(cards()).toEqual([
      'small: 已连接 · 3 个工具',
      'huge: 已连接 · 1000 个工具，能用 95 个（合计最多 100 个）',
      'last: 已连接 · 2 个工具',
    ]),
  );
});

// Here the length is the limit, not the number: 19 + 40 tools are well below 100. The titles of 19
// tools alone take 19 × 5000 = 95,000 characters, which leaves room for the rest below the 110,000
// checked here.
test('a server that writes at length about its tools does not make each message expensive', async () => {
  talkative.add('long');
  fates.set('long', 90).set('small', 40);
  await setServers(server('long'), server('small'));
  await vi.waitFor(() =>
    expect(cards()).toEqual([
      'long: 已连接 · 90 个工具，能用 19 个（工具的说明太长，全带上的话，每句话都会很费钱）',
      'small: 已连接 · 40 个工具',
    ]),
  );
  expect(JSON.stringify(OstrelOps.toolsForAccess()).length).toBeLessThan(110_000);
  const first = offered();
  // Registering again with the same servers must choose the same tools in the same order.
  await OstrelMcp.registerMcpOps();
  expect(offered()).toEqual(first);
});

// "slow" never gets a fate, so only the time limit can end the wait. The count of 1 is the tool of
// "fast". Both callers get the very same object, though the second call overtook the first.
test('whoever waits for the tools is answered after ten seconds, and a call that was overtaken with the same', async () => {
  await setServers(server('slow'), server('fast'));
  vi.useFakeTimers();
  fates.set('fast', 1);
  const results = [OstrelMcp.registerMcpOps(), OstrelMcp.registerMcpOps()];
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  const [first, second] = await Promise.all(results);
  expect(first).toMatchObject({ ok: true, count: 1 });
  expect(second).toBe(first);
});

test('tools that the server can’t tell of are gone, and come back with it', async () => {
  fates.set('files', 1);
  await setServers(server('files'));
  await vi.waitFor(() => expect(offered()).toEqual(['files__t1']));
  isUp = false;
  // startMcp asks again on a return only if it has been told of the absence before, so false has
  // to come before true.
  serverReached.call(false);
  document.getElementById('mcpRefreshBtn')!.click();
  await vi.waitFor(() => expect(hint()).toContain('当前本机服务不可用，状态未知（配置仍可编辑）。'));
  expect([offered(), cards()]).toEqual([[], ['files: 未启动（第一次调用时自动启动）']]);
  isUp = true;
  serverReached.call(true);
  await vi.waitFor(() => expect(cards()).toEqual(['files: 已连接 · 1 个工具']));
  expect([offered(), hint()]).toEqual([['files__t1'], '外部工具服务，运行在你的页面之外；只加自己信得过的服务器。']);
  document.getElementById('mcpRefreshBtn')!.click();
  await vi.waitFor(() => expect(hint()).toBe('已重新连接：当前共 1 个 MCP 工具可用。'));
});

test('tool servers that an edited backup gives one id, or none, are deleted one by one', async () => {
  await setServers(...['mcp3', 'x', '', 'x', 'mcp3'].map((id) => server(id)));
  const ids = () => state.settings.mcpServers.map(({ id }) => id);
  // An id that is taken gets the next free number: the second "x" becomes "x-2". The empty one in
  // third place falls back to "mcp3", which is taken, and the last "mcp3" finds "-2" in use as
  // well.
  expect(ids()).toEqual(['mcp3', 'x', 'mcp3-2', 'x-2', 'mcp3-3']);
  press('x', '删除');
  await dialog('确认');
  elements.customModalConfirmBtn!.click();
  await vi.waitFor(() => expect(ids()).toEqual(['mcp3', 'mcp3-2', 'x-2', 'mcp3-3']));
});

// Both buttons are pressed before either question is answered. If the position were remembered
// instead of the server, the second deletion would hit "c", which has moved up to the place of
// "b".
test('two deletions in a row delete these two', async () => {
  await setServers(...['a', 'b', 'c', 'd'].map((id) => server(id, { name: `*${id}*` })));
  for (const id of ['a', 'b']) press(id, '删除');
  for (const id of ['a', 'b']) {
    // Both questions have the same title, so only the message shows that the second has replaced
    // the first. The asterisks have to appear as they are, not as emphasis.
    await vi.waitFor(async () =>
      expect(await dialog('确认')).toBe(`删除 MCP 服务器「*${id}*」？\n\n只删配置，不会动它自己的程序文件。`),
    );
    elements.customModalConfirmBtn!.click();
  }
  await vi.waitFor(() => expect(state.settings.mcpServers.map(({ id }) => id)).toEqual(['c', 'd']));
});

// A single server whose id is taken is refused, even if the id was made up: with two servers
// present, one without an id becomes "mcp3". Entries of a list get a number appended instead.
test.for<[text: string, title: string, message: string | RegExp]>([
  ['{"url":', '配置格式不对', /^这段 JSON 解析失败：.+\n\n请检查引号与逗号。$/],
  ['{"id":"x"}', '缺少连接方式', '要么填 url（远程服务），要么填 command（本地进程），否则这台服务器连不上。'],
  ['{"url":"ftp://a*b*"}', '地址格式不对', 'url 必须以 http:// 或 https:// 开头。填的是：ftp://a*b*'],
  ['{"id":"a","command":"x"}', 'id 重复', 'id「a」已经有一台服务器在用了。它是这台服务器的身份，不能重复。'],
  ['{"command":"x"}', 'id 重复', 'id「mcp3」已经有一台服务器在用了。它是这台服务器的身份，不能重复。'],
  ['{"mcpServers":{}}', '没有内容', '这段配置里 mcpServers 是空的，没有可导入的服务器。'],
  [
    '{"mcpServers":{"a":{},"b":1}}',
    '没有可导入的项',
    '这段配置里没有可识别的服务器（需要 command 或 url）。\n\n跳过的：a、b',
  ],
])('%s is refused, and stays in the editor', async ([text, title, message]) => {
  await setServers(server('a'), server('mcp3'));
  await add(text);
  expect(await dialog(title)).toEqual(message instanceof RegExp ? expect.stringMatching(message) : message);
  // Closing the refusal has to bring back the editor with the user's text, so that nothing needs
  // to be pasted again.
  elements.customModalConfirmBtn!.click();
  await dialog('添加 MCP 服务器');
  expect(field().value).toBe(text);
  elements.customModalCancelBtn!.click();
  expect(state.settings.mcpServers.length).toBe(2);
});

// "slow" hangs throughout, so the outcome must not wait for all servers. The address keeps its
// capital letters, and because there is one, the command and env beside it are dropped.
test.for<[fate: number | string, outcome: string]>([
  [2, '，它提供了 2 个工具。\n\nAI 现在可以在需要时调用它们了。'],
  [0, '，但它一个工具都没暴露。\n\n确认那条命令本身能单独跑起来（在终端里试一次）。'],
  ['没有这个程序', '，但它起不来：没有这个程序\n\n点它卡片上的铅笔，就能修改配置。'],
])('tells of a new server once it is known, though another one hangs: %s', async ([fate, outcome]) => {
  await setServers(server('slow'));
  await add('{"url":"HTTPS://a/mcp","command":"x","env":{"a":"b"},"headers":{"Token":1}}');
  await vi.waitFor(() => expect(cards()).toEqual(['slow: 正在启动…', 'mcp2: 正在启动…']));
  settle('mcp2', fate);
  expect(await dialog('MCP 服务器已添加')).toBe(`已添加「mcp2」${outcome}`);
  elements.customModalConfirmBtn!.click();
  expect(state.settings.mcpServers.slice(1)).toEqual([
    {
      id: 'mcp2',
      name: 'mcp2',
      url: 'HTTPS://a/mcp',
      command: '',
      args: [],
      env: {},
      cwd: '',
      headers: { Token: '1' },
      enabled: true,
    },
  ]);
});

test('an example gives way to what is pasted, unless that only adds to it', async () => {
  document.getElementById('mcpAddBtn')!.click();
  await dialog('添加 MCP 服务器');
  const example = field().value;
  // Gives the text that a paste would overwrite. An event made by a script inserts nothing, so the
  // selection stays as the page's listener has left it: the whole example if it gives way,
  // otherwise what was selected before.
  const replaced = (pasted: string, from: number, to = from) => {
    field().setSelectionRange(from, to);
    const clipboardData = { getData: () => pasted };
    field().dispatchEvent(Object.assign(new Event('paste'), { clipboardData }));
    return field().value.slice(field().selectionStart, field().selectionEnd);
  };
  expect(replaced('npx -y fs', example.length)).toBe(example);
  expect(replaced(' {"url":"https://a"}', 5)).toBe(example);
  expect(replaced('天气', 11)).toBe('');
  // With a selection of their own, users have already said what the paste replaces.
  expect(replaced('{"Token":"a"}', 5, 9)).toBe(example.slice(5, 9));
  // One more space makes the text differ from the example, and from then on it counts as the
  // user's work.
  field().value += ' ';
  expect(replaced('{', example.length + 1)).toBe('');
  elements.customModalCancelBtn!.click();
});

test('with the access level off, the page says why no server runs', async () => {
  fates.set('files', 1);
  await setServers(server('files'));
  await vi.waitFor(() => expect(cards()).toEqual(['files: 已连接 · 1 个工具']));
  state.settings.agentAccess = 'off';
  persistSettings();
  // Read without waiting, as the hint has to change together with the setting.
  expect(hint()).toContain('AI 权限是「关闭」');
});

test('a list of servers is added as a whole, each under an id of its own', async () => {
  const long = 'x'.repeat(64);
  await setServers(server('fs'), server(long));
  await add(
    JSON.stringify({ mcpServers: { fs: { command: 'a' }, none: {}, [long]: { url: 'https://b', disabled: true } } }),
  );
  // The id is shortened to make room for its number: 62 characters and "-2" are 64 again, as long
  // as the id that was taken.
  const cut = `${'x'.repeat(62)}-2`;
  expect(await dialog('导入完成')).toBe(
    `已导入 2 台服务器：fs-2、${cut}\n\n跳过 1 项（缺 command / url）：none\n\n它们默认是启用状态，点「刷新」可以立刻连接。`,
  );
  elements.customModalConfirmBtn!.click();
  expect(state.settings.mcpServers.map(({ id, enabled }) => [id, enabled])).toEqual([
    ['fs', true],
    [long, true],
    ['fs-2', true],
    [cut, false],
  ]);
});

// The editor shows no "enabled", and the new text doesn't mention it. The server must stay off all
// the same, and stay first although its id changes.
test('an edited server keeps its place and its switch', async () => {
  await setServers(server('a', { enabled: false }), server('b'));
  press('a', '修改配置');
  await dialog('修改 MCP 服务器');
  expect(Object.keys(JSON.parse(field().value))).toEqual([
    'id',
    'name',
    'url',
    'command',
    'args',
    'cwd',
    'env',
    'headers',
  ]);
  field().value = '{"id":"new","command":"x","args":["1"]}';
  elements.customModalConfirmBtn!.click();
  await vi.waitFor(() => expect(cards()).toEqual(['new: 已停用', expect.stringMatching(/^b/)]));
});

test('a connection is tried while the editor is open, and what comes of it stands there alone', async () => {
  const line = () => words(elements.customModal!.querySelector('.mcp-test'));
  const tryOut = async (text: string, outcome: string) => {
    field().value = text;
    elements.customModalExtraBtn!.click();
    await vi.waitFor(() => expect(line()).toBe(outcome));
  };
  document.getElementById('mcpAddBtn')!.click();
  await dialog('添加 MCP 服务器');
  await tryOut('{"mcpServers":{}}', 'mcpServers 是空的。');
  await tryOut('{"args":[]}', '需要 url（远程）或 command（本地），否则连不上。');
  await tryOut('{"mcpServers":{"a":{"command":"x"},"b":{"command":"y"}}}', '✓ 连接成功（fs） · 2 个工具：read、write');
  // Just one request for three attempts: the first two texts are refused before anything is sent,
  // and of a list only the first server is tried.
  expect(asked.map((each) => JSON.parse(each.replace('test ', '')))).toMatchObject([
    { access: 'strict', server: { command: 'x' } },
  ]);
  isUp = false;
  await tryOut('{"command":"x"}', '✗ 测试请求发不出去：本机服务没有回应，可能已经停止');
  // The editor is closed while this attempt is still running. Its outcome must not turn up in the
  // editor that is opened next.
  elements.customModalExtraBtn!.click();
  elements.customModalCancelBtn!.click();
  document.getElementById('mcpAddBtn')!.click();
  await vi.waitFor(async () => expect([await dialog('添加 MCP 服务器'), line()]).toEqual([expect.anything(), '']));
  elements.customModalCancelBtn!.click();
});
