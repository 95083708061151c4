/*
 * Tests how a tool of an MCP server becomes an operation: its name, when it is on offer, and what
 * a call sends and returns. defineTool registers the operation and gives its name, and OstrelOps
 * then offers or invokes it. fetch is a mock, so each test decides the server's replies and reads
 * back what was sent. Operations and settings are shared by all tests and are reset before each.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { mcpServersOf } from '../../../../common/mcp.ts';
import { state } from '../../../state/app-state.ts';
import { elements } from '../../../ui/elements.ts';
import { OstrelOps } from '../../ops.ts';
import { AgentRun } from '../../run.ts';
import { opName, opNameApart, parseOpName } from './names.ts';
import { defineTool } from './operation.ts';

const ask = vi.fn<(url: string, request: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', ask);

beforeEach(() => {
  ask.mockReset();
  // Names left over from another test would count as taken, and a tool would then get a name with
  // a hash.
  for (const { name } of OstrelOps.list()) OstrelOps.undefine(name);
  setServers('files');
  Object.assign(state, { conversations: [{ id: 'c', title: '', messages: [] }], currentConversationId: 'c' });
});

const setServers = (...ids: string[]) =>
  Object.assign(state.settings, {
    agentAccess: 'strict',
    mcpServers: mcpServersOf(ids.map((id) => ({ id, command: 'x', enabled: true }))),
  });

const define = (id: string, tool: string, description?: string) =>
  defineTool({ id, name: id, ok: true, tools: [] }, { name: tool, description });

// Each UTF-16 unit that isn't a letter, digit or underscore of ASCII becomes one underscore, so
// the emoji gives two. The 64 characters would make 5 + 64 + 2 + 8 = 79, above the limit of 64, so
// that name is cut and ends in a hash.
test.for<[id: string, tool: string, name: string]>([
  ['files', 'list-dir', 'mcp__files__list_dir'],
  ['文件工具箱', 'a', 'mcp_________a'],
  ['😀', 'a', 'mcp______a'],
  ['长'.repeat(64), 'read_all', opNameApart('长'.repeat(64), 'read_all')],
])('a tool of %s, %s, has a name that providers take', ([id, tool, name]) => {
  expect(opName(id, tool)).toBe(name);
  expect(name).toMatch(/^\w{1,64}$/);
  // Only that the name splits is checked. For the emoji it splits into "_" and "_a", as the
  // shortest first part wins.
  expect(parseOpName(name)).not.toBeNull();
});

test('tools whose names come out the same are told apart, whichever of their servers are there', () => {
  setServers('记忆', '工具');
  const both = [define('记忆', 'read'), define('工具', 'read')];
  expect(new Set(both).size).toBe(2);
  expect(both[0]).toBe(opName('记忆', 'read'));
  for (const name of both) OstrelOps.undefine(name!);
  // The name must not depend on which servers are on, since stored conversations contain it. "工具"
  // keeps its hash even when nobody competes for the plain name.
  state.settings.mcpServers[0]!.enabled = false;
  expect(define('工具', 'read')).toBe(both[1]);
  expect(define('工具', 'a-b')).not.toBe(define('工具', 'a_b'));
});

test('a tool is on offer while its server is switched on, and described briefly', () => {
  const name = define('files', 'read', '长'.repeat(1000))!;
  const [tool] = OstrelOps.toolsForAccess();
  // The description goes along with each request and is cut to 400 characters; the manual keeps
  // all 1000.
  expect(tool!.function.description).toMatch(/^长{400}（来自 MCP 服务器「files」）$/);
  expect(OstrelOps.manualFor(name)).toContain('长'.repeat(1000));
  state.settings.mcpServers[0]!.enabled = false;
  expect(OstrelOps.availableOps()).toEqual([]);
});

const run = () => new AgentRun({ conversationId: 'c', messageId: '' });
const call = (args: unknown) => OstrelOps.invoke(define('files', 'read')!, args as {}, { run: run(), row: null });
// After a refusal, the page also asks whether it is let in at all.
const sent = () => ask.mock.calls.flatMap(([, { body }]) => (body ? JSON.parse(body as string) : []));

// A reply that isn't JSON counts as a failure even with status 200. With an error status, the
// message in the reply goes before the bare number.
test.for<[Response | Error, ok: boolean, text: string]>([
  [Response.json({ ok: true, text: '内容' }), true, '内容'],
  [Response.json({ ok: true, text: '' }), true, '（没有内容）'],
  [Response.json({ ok: false, text: '没有这个文件' }), false, '没有这个文件'],
  [new Response('<html>'), false, '（没有内容）'],
  [Response.json({ ok: false, message: '权限已关闭' }, { status: 403 }), false, '权限已关闭'],
  [new Response('<html>', { status: 502 }), false, 'HTTP 502'],
  [new TypeError('Failed to fetch'), false, '调用 MCP 工具失败：本机服务没有回应，可能已经停止'],
])('what comes of a call, without a question: %o', async ([reply, ok, text]) => {
  ask.mockImplementationOnce(async () => (reply instanceof Error ? Promise.reject(reply) : reply));
  // The model may send arguments that aren't a record. This text has to reach the server as {}.
  expect(await call('没有参数')).toMatchObject({ ok, text });
  expect(sent()).toMatchObject([{ access: 'strict', server: 'files', tool: 'read', arguments: {} }]);
});

test('the user sees what they allow to the letter, and a refused call is not made', async () => {
  ask.mockImplementation(async () => Response.json({ ok: false, needApproval: true, approvalToken: 't' }));
  const refused = call({ text: '**a**\npath：/harmless', path: '/etc' });
  await vi.waitFor(() => expect(elements.customModal!.className).not.toMatch(/hidden|out/));
  expect(elements.customModalTitle!.textContent).toBe('敏感操作确认：MCP 工具 read');
  // The second line of "text" is indented, so it can't pass for a parameter of its own beside the
  // real path.
  expect(elements.customModalMessage!.querySelector('pre')!.textContent).toBe(
    'files · read\npath：/etc\ntext：**a**\n    path：/harmless',
  );
  elements.customModalCancelBtn!.click();
  expect(await refused).toMatchObject({ ok: false, refused: true });
  // The one request is the one that was answered with needApproval. After a refusal, it must not
  // be repeated with the token.
  expect(ask).toHaveBeenCalledTimes(1);

  // Replies set for one time go before the lasting one above: first the question, then the result
  // of the repeated call, which has to carry the token.
  ask.mockImplementationOnce(async () => Response.json({ ok: false, needApproval: true, approvalToken: 't' }));
  ask.mockImplementationOnce(async () => Response.json({ ok: true, text: '好' }));
  const allowed = call({});
  await vi.waitFor(() => expect(elements.customModal!.className).not.toMatch(/hidden|out/));
  elements.customModalConfirmBtn!.click();
  expect(await allowed).toMatchObject({ ok: true, text: '好' });
  expect(sent().at(-1)).toMatchObject({ approvalToken: 't' });
});
