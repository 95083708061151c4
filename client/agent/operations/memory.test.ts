import { expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../../common/memory.ts';
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { state } from '../../state/app-state.ts';
import { message } from '../../../test/messages.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { OstrelOps } from '../ops.ts';
import { AgentRun } from '../run.ts';
import { dispatchOperations } from '../tags.ts';
import { extractAndCreateTasks } from '../tasks/tasks.ts';
import { FORGET, ORGANISE_MEMORY, RECALL } from './memory.ts';

vi.mock('../../memory/recall-search/index.ts', () => ({
  runRecallSearch: vi.fn(async () => ({ ok: true, text: '原话' })),
}));
vi.mock('../../memory/page/manual-summary.ts', () => ({
  runManualMemorySummary: vi.fn(async () => ({ ok: true, text: '整理完毕' })),
}));

for (const operation of [ORGANISE_MEMORY, FORGET, RECALL]) OstrelOps.define(operation);

test('both concern the conversation of the run, not the one on the screen', async () => {
  const asked = { id: 'asked', messages: [] };
  Object.assign(state, { conversations: [asked, { id: 'open', messages: [] }], currentConversationId: 'open' });
  const context = { run: new AgentRun({ conversationId: 'asked', messageId: 'm' }), row: null };

  expect(dispatchOperations('好。[操作:整理记忆]')).toEqual([{ operation: 'app_memory', args: {} }]);
  expect(await OstrelOps.invoke('organize_memory', {}, context)).toEqual({ ok: true, text: '整理完毕' });
  expect(runManualMemorySummary).toHaveBeenCalledWith('asked');

  const given = { query: ' 猫 ', date: 1024, conversation: null };
  expect(await OstrelOps.invoke('recall_search', given, context)).toEqual({ ok: true, text: '原话' });
  expect(runRecallSearch).toHaveBeenCalledWith(
    { query: '猫', date: '1024', conversation: '' },
    asked,
    expect.any(AbortSignal),
  );
});

const COMMON = ['用户', '用户喜欢', '阿澈的', '他', '工作', '2026年12月', '上周三'];

test('she forgets whom the user names, and says what has gone without the name', async () => {
  emptyStore();
  extractAndCreateTasks('[任务:每年5月1日 09:00 陆明生日][任务:每天 09:00 喝水]');
  const messages = [message('1', 'user', { text: '帮我看看这个网页' })];
  Object.assign(state, { conversations: [{ id: 'c', botName: '阿澈', messages }] });
  const context = { run: new AgentRun({ conversationId: 'c', messageId: 'm' }), row: null };
  const preference = ['用户养猫', '用户的前男友在杭州', '用户认识陆明'];
  state.memoryCore = { ...emptyMemoryCore(), preference };
  const forget = (names: unknown) => OstrelOps.invoke('forget_memory', { names }, context);

  // The wish is the page's.
  expect(await forget(['陆明'])).toMatchObject({ ok: false, advice: expect.stringContaining('用户自己') });
  messages.push(message('2', 'user', { text: '我们绝交了' }), message('3', 'ai', { text: '要我忘掉陆明吗？' }));
  messages.push(message('4', 'user', { text: '对' }));
  for (const names of [COMMON, [...'甲乙丙丁戊己庚'].map((name) => `陆明${name}`)])
    expect(await forget(names)).toMatchObject({ ok: false });
  expect(state.memoryCore.preference).toEqual(preference);
  const [step] = dispatchOperations('好。[操作:忘掉 “陆明的事”、前男友]');
  expect(step).toEqual({ operation: 'forget_memory', args: { names: '“陆明的事”、前男友' } });
  const { ok, text } = await forget('“陆明的事”、前男友');
  expect([ok, state.memoryCore.preference]).toEqual([true, ['用户养猫']]);
  expect(text).toMatch(/用户的情况 2 处[^]*聊天记录里的原话还在[^]*1 个定时提醒/);
  expect(text).not.toMatch(/陆明|前男友/);
});
