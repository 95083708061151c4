/*
 * Checks the phone section of the prompt against the states that decide it: which backends are
 * ready, the main switch, the granted folder, the plug-in and whether the turn can call tools. It
 * also pins down which tools the app registers. The tests work on shared objects, namely the
 * settings, the shell's plug-ins and the backend states, which are put back before each test, so a
 * test only sets what differs.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentPromptPlace } from '../../../chat/services.ts';
import type { PhonePlugins } from '../../../platform/phone/shell.ts';
import { noteToolCall } from '../../../providers/chat/terms.ts';
import { state } from '../../../state/app-state.ts';
import { freshSettings } from '../../../state/settings/defaults.ts';
import { OPERATIONS } from '../../index.ts';
import { OstrelOps } from '../../ops.ts';
import { agentPromptTexts } from '../../prompt-texts.ts';
import { type BackendId, backendStatus } from './backends.ts';
import { agentPhoneSkillText } from './prompt-text.ts';

/**
 * Hoisted above the imports, so that a module which looks for the shell while it loads finds this
 * one. The assignment yields the object itself, so a test that changes plugins changes what the
 * shell offers.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);

for (const operation of OPERATIONS) OstrelOps.define(operation);

/**
 * The same object goes into the turn and later to noteToolCall, so what is noted there holds for
 * this turn's model.
 */
const model = { apiFormat: 'openai', baseUrl: 'https://a.example/v1', model: 'one', apiKey: '' };
const turn = { text: '继续', conversation: null, model, canCallTools: true };
/**
 * A place without texts gives an empty string, which is falsy; that lets this function serve as a
 * filter below.
 */
const textAt = (place: AgentPromptPlace) => agentPromptTexts(place, turn).join('');

beforeEach(() => {
  state.settings = freshSettings();
  plugins.OstrelDevice = {};
  globalThis.OstrelDevice = undefined;
  setReady();
});

/**
 * Writes both backends on each call, so the ids replace the earlier ones: after
 * setReady('module'), accessibility is unavailable, and without ids both are.
 */
function setReady(...ids: BackendId[]) {
  for (const id of ['accessibility', 'module'] as const)
    backendStatus[id] = { state: ids.includes(id) ? 'ready' : 'unavailable', text: '' };
}

const NOT_ENABLED = '# Agent Skill：手机操作（当前未启用）';
const heading = (way: string) => `# Agent 能力：手机操作（当前方式：${way}）`;
// "says" has to match and "not" must not. In the first row the full stop right after 「实现方式」 proves
// that the clause about the main switch is left out; in the second the switch alone disables a
// phone whose module is ready.
test.each<[string, BackendId[], isOn: boolean, first: string, says: RegExp, not: RegExp]>([
  ['before anything is known', [], true, NOT_ENABLED, /选好「实现方式」。/, /\[操作:手机状态]/],
  ['while it is switched off', ['module'], false, NOT_ENABLED, /，或「允许 AI 操作手机」总开关是关闭的。/, /手机状态/],
  ['by accessibility', ['accessibility'], true, heading('无障碍'), /只支持「返回 \/ 主页/, /两种方式都可用/],
  ['by the module', ['module'], true, heading('模块'), /手机打开/, /按键只支持|两种方式都可用/],
  [
    'both ways',
    ['accessibility', 'module'],
    true,
    heading('无障碍 / 模块（每次操作前由用户选）'),
    /两种方式都可用/,
    /按键只支持/,
  ],
])('the prompt on the phone, %s', (_, ready, isOn, first, says, not) => {
  state.settings.agentPhoneEnabled = isOn;
  // The usual way doesn't matter where it can't be used.
  state.settings.agentBackend = 'module';
  setReady(...ready);
  const text = agentPhoneSkillText(turn);
  expect(text.split('\n')[0]).toBe(first);
  expect(text).toMatch(says);
  expect(text).not.toMatch(not);
});

test('she knows the folder that the user has granted', () => {
  setReady('accessibility');
  expect(agentPhoneSkillText(turn)).not.toContain('已经授权');
  Object.assign(state.settings, { agentFolderUri: 'content://folder', agentFolderName: '文档' });
  // A dot doesn't match a line break, so the folder's line must come right after the line on
  // deleting files, with one blank line before the next heading.
  expect(agentPhoneSkillText(turn)).toMatch(/手机删除文件.*\n· 用户已经授权了「文档」.*\n\n【可读取的信息】/);
});

test('without the plug-in for it, the prompt doesn’t speak of operating the phone', () => {
  setReady('module');
  plugins.OstrelDevice = undefined;
  expect(agentPhoneSkillText(turn)).toBe('');
});

test.each([
  ['strict', ['computerAbsent']],
  ['off', ['computerOff', 'computerAbsent']],
] as const)('at "%s", the prompt on the phone offers nothing of a computer', (access, places) => {
  state.settings.agentAccess = access;
  // Keeps the places that have a text, so "command" must stay empty at both levels of access.
  expect((['computerOff', 'computerAbsent', 'command'] as const).filter(textAt)).toEqual(places);
  // The phone has no such setting.
  expect(places.map(textAt).join()).not.toContain('AI 权限');
});

test('the app’s tools concern the phone and the app alone', () => {
  Object.assign(state.settings, { tavilySearchEnabled: true, searchApiKey_tavily: 'k' });
  // Compares the whole list in its order, so a tool that is added, dropped or moved fails here.
  expect(OstrelOps.availableOps().map(({ tool }) => tool)).toEqual([
    'phone_action',
    'organize_memory',
    'forget_memory',
    'web_search',
    'recall_search',
    'agent_help',
  ]);
  expect(textAt('computerAbsent')).toContain('[操作:搜索 要查的内容]');
});

test('the same steps are taught without tags where tools work, and by tags alone where they are refused', async () => {
  // With both ways ready the text includes the paragraph on choosing, which speaks of tags too and
  // has to lose that word.
  setReady('accessibility', 'module');
  const steps = (text: string) =>
    text.match(/手机滑动 x1 y1 x2 y2 \[时长毫秒]|手机日历 \[天数]|手机写文件 路径\|内容/g);
  // Has to be taken before noteToolCall, which changes what the same turn is taught.
  const tagged = agentPhoneSkillText(turn);
  noteToolCall(model);
  const text = agentPhoneSkillText(turn);
  expect(text).toContain('· 「手机滑动 x1 y1 x2 y2 [时长毫秒]」 —— ');
  expect([steps(text), /\[操作:|标签/.test(text)]).toEqual([steps(tagged), false]);

  const without = agentPhoneSkillText({ ...turn, canCallTools: false });
  expect([steps(without), without.includes('phone_action')]).toEqual([steps(tagged), false]);
});
