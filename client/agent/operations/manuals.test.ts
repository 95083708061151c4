import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentAccess } from '../../../common/agent-access.ts';
import type { AgentPromptPlace } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import { OstrelOps } from '../ops.ts';
import { agentPromptTexts } from '../prompt-texts.ts';
import { AgentRun } from '../run.ts';
import { dispatchOperations } from '../tags.ts';
import { COMPUTER_OPERATIONS } from './computer/operations.ts';
import { agentRootsText, runsPowerShell } from './computer/roots.ts';
import { noteSystem } from './computer/system.ts';
import { HELP } from './help.ts';
import { RECALL } from './memory.ts';
import { WEB_SEARCH } from './web-search.ts';

vi.mock('./computer/roots.ts', () => ({ agentRootsText: vi.fn(), runsPowerShell: vi.fn() }));

for (const operation of [...COMPUTER_OPERATIONS, HELP]) OstrelOps.define(operation);

beforeEach(() => {
  state.settings.agentAccess = 'strict';
  vi.mocked(agentRootsText).mockReturnValue('# roots\n桌面 = C:\\Users\\me\\Desktop');
});

const model = { apiFormat: 'openai', baseUrl: 'https://a.example/v1', model: 'one', apiKey: '' };
const turn = { text: '把桌面上的文件列出来，删掉旧的，再跑一下命令', conversation: null, model, canCallTools: true };
const textAt = (place: AgentPromptPlace) => agentPromptTexts(place, turn).join('');
const PLACES = ['phone', 'computerOff', 'capabilities', 'conduct', 'manuals', 'command'] as const;

const LABELS = ['逐条确认', '自动通过', '完全访问'];
test.each<[AgentAccess, label: string, canDelete: boolean]>([
  ['strict', '逐条确认', true],
  ['auto', '自动通过', false],
  ['full', '完全访问', true],
])('at "%s", all texts speak of this level alone, and of deleting only where she can', (access, label, canDelete) => {
  state.settings.agentAccess = access;
  const texts = PLACES.map(textAt);
  const all = texts.join('\n');
  expect(texts.map(Boolean)).toEqual([false, false, true, true, true, true]);
  expect(LABELS.filter((one) => all.includes(one))).toEqual([label]);
  expect([all.includes('delete_file'), all.includes('[操作:删除文件')]).toEqual([canDelete, canDelete]);
  // Texts about other operations come only with these.
  expect(all).not.toMatch(/手机|浏览器|搜索|记忆|技能|agent_help/);
});

test('at "off", the prompt says so and nothing else', () => {
  state.settings.agentAccess = 'off';
  expect(PLACES.filter(textAt)).toEqual(['computerOff']);
  expect(textAt('computerOff')).not.toMatch(/视频通话|记忆/);
});

test('at "off", she still searches the web if the user wants it', () => {
  OstrelOps.define(WEB_SEARCH);
  onTestFinished(() => void OstrelOps.undefine('web_search'));
  Object.assign(state.settings, { agentAccess: 'off', tavilySearchEnabled: true, searchApiKey_tavily: 'k' });
  expect(textAt('computerOff')).toContain('联网搜索（不能调用工具时，写 [操作:搜索 要查的内容]）');
});

test('each tag that the prompt teaches leads to its operation', () => {
  const examples = textAt('capabilities').match(/^\[操作:.*\]$/gm)!;
  const steps = dispatchOperations(examples.join('\n').replaceAll('路径', '/a')).map(
    (step) => 'operation' in step && step.operation,
  );
  expect(steps).toEqual(['file_ls', 'file_read', 'file_write', 'file_delete', 'pc_command']);
});

test.each([
  ['PowerShell', true, "Start-Process cmd '/c 命令 > out.txt 2>&1' -WindowStyle Hidden"],
  ['sh', false, '命令 > out.txt 2>&1 &'],
])('commands are explained for %s where it runs them', async (shell, isPowerShell, inBackground) => {
  vi.mocked(runsPowerShell).mockReturnValue(isPowerShell);
  for (const text of [textAt('command'), (await help('run_command')).text]) {
    expect(text).toContain(`${inBackground}\n`);
    expect(new Set(text.replace(inBackground, '').match(/PowerShell|\b(sh|cmd)\b/g))).toEqual(new Set([shell]));
  }
});

test('the prompt fits the system, and names no program that would offer to install itself', async () => {
  onTestFinished(() => noteSystem(undefined));
  const texts = async () => [textAt('command'), (await help('run_command')).text].join('\n');
  noteSystem({ name: 'Ubuntu 24.04', missing: [] });
  expect(await texts()).toMatch(/git status[^]*系统是 Ubuntu 24.04。\n/);
  noteSystem({ name: 'macOS 15.6', missing: ['git', 'python3'] });
  expect(await texts()).toMatch(/系统是 macOS 15.6.*stat -f.*没装 git、python3，一用就会弹出安装窗口/);
  expect(await texts()).not.toContain('git status');
});

test('the help tool knows an operation by both its names, and what the user allows now', async () => {
  const { ok, text } = await help('save_file');
  expect([ok, text]).toEqual([true, expect.stringMatching(/逐条确认[^]*桌面 = C:/)]);
  expect((await help('file_write')).text).toBe(text);
  state.settings.agentAccess = 'full';
  expect((await help('save_file')).text).toContain('完全访问');

  OstrelOps.define(RECALL);
  onTestFinished(() => void OstrelOps.undefine('recall_search'));
  const unknown = await help('browser_action');
  expect(unknown).toEqual({
    ok: false,
    text: '没有这项能力：browser_action。可用的是：list_files、read_file、save_file、delete_file、run_command、recall_search',
  });
});

function help(capability: string) {
  const run = new AgentRun({ conversationId: '', messageId: '' });
  return OstrelOps.invoke('agent_help', { capability }, { run, row: null });
}
