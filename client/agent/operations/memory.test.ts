import { expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../../common/memory.ts';
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { state } from '../../state/app-state.ts';
import { OstrelOps } from '../ops.ts';
import { AgentRun } from '../run.ts';
import { dispatchOperations } from '../tags.ts';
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
  expect(runRecallSearch).toHaveBeenCalledWith({ query: '猫', date: '1024', conversation: '' }, asked);
});

test('she forgets whom the user names, and says what has gone without the name', async () => {
  Object.assign(state, { conversations: [{ id: 'c', botName: '阿澈', messages: [] }] });
  const context = { run: new AgentRun({ conversationId: 'c', messageId: 'm' }), row: null };
  const preference = ['用户养猫', '用户的前男友在杭州', '用户认识陆明'];
  state.memoryCore = { ...emptyMemoryCore(), preference };
  const forget = (names: unknown) => OstrelOps.invoke('forget_memory', { names }, context);

  expect(await forget(['用户', '阿澈', '他'])).toMatchObject({ ok: false });
  expect(state.memoryCore.preference).toEqual(preference);
  const [step] = dispatchOperations('好。[操作:忘掉 “陆明”、前男友]');
  expect(step).toEqual({ operation: 'forget_memory', args: { names: '“陆明”、前男友' } });
  const { ok, text } = await forget('“陆明”、前男友');
  expect([ok, state.memoryCore.preference]).toEqual([true, ['用户养猫']]);
  expect(text).toMatch(/用户的情况 2 处[^]*聊天记录里的原话还在/);
  expect(text).not.toMatch(/陆明|前男友/);
});
