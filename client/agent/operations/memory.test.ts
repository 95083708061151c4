import { expect, test, vi } from 'vitest';
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { state } from '../../state/app-state.ts';
import { OstrelOps } from '../ops.ts';
import { AgentRun } from '../run.ts';
import { dispatchOperations } from '../tags.ts';
import { ORGANISE_MEMORY, RECALL } from './memory.ts';

vi.mock('../../memory/recall-search/index.ts', () => ({
  runRecallSearch: vi.fn(async () => ({ ok: true, text: '原话' })),
}));
vi.mock('../../memory/page/manual-summary.ts', () => ({
  runManualMemorySummary: vi.fn(async () => ({ ok: true, text: '整理完毕' })),
}));

for (const operation of [ORGANISE_MEMORY, RECALL]) OstrelOps.define(operation);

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
