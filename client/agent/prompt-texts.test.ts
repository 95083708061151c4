import { afterEach, expect, test, vi } from 'vitest';
import type { PromptTurn } from '../chat/services.ts';
import { noteToolCall } from '../providers/chat/terms.ts';
import { OstrelOps } from './ops.ts';
import { agentCapabilityText, agentIntentManualText, agentToolConductText, shouldTeachTags } from './prompt-texts.ts';

const model = { apiFormat: 'openai', baseUrl: 'https://a.example/v1', model: 'one', apiKey: '' };
const turn: PromptTurn = { text: '把桌面上的文件删掉', conversation: null, model, canCallTools: true };

afterEach(() => {
  for (const { name } of OstrelOps.list()) OstrelOps.undefine(name);
});

const marks = (text: string) => text.match(/· \S+|\[操作:[^\]\s]+ /g) ?? [];

test('the prompt speaks only of operations that can be used now', () => {
  expect([agentCapabilityText(turn, '# roots'), agentToolConductText(), agentIntentManualText(turn, '')]).toEqual([
    '',
    '',
    '',
  ]);

  OstrelOps.define({ name: 'file_write', tool: 'save_file', tag: '[操作:保存文件 路径]', hints: ['桌面'] });
  OstrelOps.define({
    name: 'file_delete',
    tool: 'delete_file',
    tag: '[操作:删除文件 路径]',
    hints: ['删掉'],
    available: () => false,
  });
  OstrelOps.registerKnowledge('tea', 'how to make tea');
  OstrelOps.setManual('file_write', 'writes');
  OstrelOps.setManual('file_delete', 'deletes');
  const text = agentCapabilityText(turn, '# roots');
  expect(marks(text)).toEqual(['· save_file', '· skill:tea', '[操作:保存文件 ']);
  expect(text).toContain('# roots');
  expect(agentToolConductText()).toBeTruthy();
  expect(agentIntentManualText(turn, '')).toMatch(/\nwrites$/);
});

test('what several manuals say is said once, and not again what stands elsewhere', () => {
  for (const name of ['one', 'two']) {
    OstrelOps.define({ name, tool: name, hints: ['桌面'] });
    OstrelOps.setManual(name, `uses ${name}\nshared\n# roots\n/home`);
  }
  const [, ...lines] = agentIntentManualText(turn, '\n# roots\n/home').split('\n');
  expect(lines).toEqual(['uses one', 'shared', '', 'uses two']);
});

test('tags are taught to each model until it has called a tool, and where its service refuses tools', () => {
  const other = { ...turn, model: { ...model, model: 'two' } };
  const refused = { ...turn, canCallTools: false };
  const taught = () => [turn, other, refused].map(shouldTeachTags);
  expect(taught()).toEqual([true, true, true]);

  noteToolCall(model);
  expect(taught()).toEqual([false, true, true]);
  OstrelOps.define({ name: 'file_write', tool: 'save_file', tag: '[操作:保存文件 路径]', hints: ['桌面'] });
  OstrelOps.setManual('file_write', 'writes');
  OstrelOps.registerKnowledge('tea', 'how to make tea');
  expect(marks(agentCapabilityText(turn, ''))).toEqual(['· save_file', '· skill:tea']);
  expect(agentIntentManualText(turn, '')).toBe('');

  // No tag leads to a skill.
  expect(marks(agentCapabilityText(refused, ''))).toEqual(['· save_file', '[操作:保存文件 ']);
});

test('whoever writes from another device gets what they need in the reply', () => {
  OstrelOps.define({ name: 'file_write', tool: 'save_file' });
  const here = agentCapabilityText(turn, '# roots');
  vi.stubGlobal('location', new URL('http://192.168.1.5:8000/'));
  const elsewhere = agentCapabilityText(turn, '# roots');
  vi.unstubAllGlobals();
  expect(here).toMatch(/# roots$/);
  expect(elsewhere).toMatch(/# roots[^]*手机[^]*写在回复里/);
});
