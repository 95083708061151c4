/*
 * Runs the memory operations the way a model's reply would: a tag is turned into a step, and the
 * operation is invoked with a run as its context. Searching, summarising and saving are faked, so
 * the first test checks what is handed on to them. The second lets the real forgetting work on the
 * shared `state` and checks the question to the user, the memory left over and the text that is
 * returned.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../../common/memory.ts';
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { forgottenBeside } from '../../memory/still-forgotten.ts';
import { state } from '../../state/app-state.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { questionsElsewhere } from '../approvals.ts';
import { OstrelOps } from '../ops.ts';
import { AgentRun } from '../run.ts';
import { dispatchOperations } from '../tags.ts';
import { extractAndCreateTasks } from '../tasks/tasks.ts';
import { FORGET, ORGANISE_MEMORY, RECALL } from './memory.ts';

vi.mock('../../memory/recall-search/index.ts', () => ({
  runRecallSearch: vi.fn(async () => ({ ok: true, text: '原话' })),
}));
// With saving faked, the outcome can be read only from `state.memoryCore`.
vi.mock('../../memory/core.ts', () => ({ saveMemoryCore: vi.fn(), readMemoryFirst: vi.fn() }));
vi.mock('../../memory/page/manual-summary.ts', () => ({
  runManualMemorySummary: vi.fn(async () => ({ ok: true, text: '整理完毕' })),
}));

// `invoke` finds operations by name, so they have to be defined before either test runs.
for (const operation of [ORGANISE_MEMORY, FORGET, RECALL]) OstrelOps.define(operation);

test('both concern the conversation of the run, not the one on the screen', async () => {
  const asked = { id: 'asked', messages: [] };
  Object.assign(state, { conversations: [asked, { id: 'open', messages: [] }], currentConversationId: 'open' });
  const context = { run: new AgentRun({ conversationId: 'asked', messageId: 'm' }), row: null };

  expect(dispatchOperations('好。[操作:整理记忆]')).toEqual([{ operation: 'app_memory', args: {} }]);
  expect(await OstrelOps.invoke('organize_memory', {}, context)).toEqual({ ok: true, text: '整理完毕' });
  expect(runManualMemorySummary).toHaveBeenCalledWith('asked');

  // The arguments arrive untidy, as a model may write them: ' 猫 ' has to be trimmed to '猫', the
  // number 1024 to become '1024', and null to become an empty string.
  const given = { query: ' 猫 ', date: 1024, conversation: null };
  expect(await OstrelOps.invoke('recall_search', given, context)).toEqual({ ok: true, text: '原话' });
  expect(runRecallSearch).toHaveBeenCalledWith(
    { query: '猫', date: '1024', conversation: '' },
    asked,
    expect.any(AbortSignal),
  );
});

/**
 * Words too general to forget by. Given together, they must be turned down before any question is
 * put.
 */
const COMMON = ['用户', '用户喜欢', '阿澈的', '他', '工作', '2026年12月', '上周三'];

test('whom the user wants forgotten goes once they have seen and allowed it, and the result doesn’t name them', async () => {
  emptyStore();
  // Only the first of the two tasks names 陆明, hence the one reminder that the result mentions at
  // the end.
  extractAndCreateTasks('[任务:每年5月1日 09:00 陆明生日][任务:每天 09:00 喝水]', 'c');
  state.conversations = [{ id: 'c', botName: '阿澈', messages: [] }];
  state.userProfile.impression = '一提到陆明就沉默';
  // One entry for each outcome: the first stays, the second goes whole, and the third loses only
  // its clause after the comma.
  const preference = ['用户养猫', '用户的前男友在杭州', '用户叫小满，和陆明住在一起'];
  const sea = { date: '2026年12月1日', content: '陆明来找她。我们看了海。', essences: ['海'] };
  const diary = [{ ...sea, conversationId: 'c', conversationTitle: '', timestamp: '' }];
  state.memoryCore = { ...emptyMemoryCore(), preference, diary };
  // A deep copy, so that a change made in place would show in the comparisons.
  const before = structuredClone(state.memoryCore);
  const asked = vi.fn<(question: string) => Promise<boolean>>();
  questionsElsewhere.provide(asked);
  onTestFinished(() => questionsElsewhere.provide(null));
  const newRun = () => ({ run: new AgentRun({ conversationId: 'c', messageId: 'm' }), row: null });
  const forget = (names: unknown, context = newRun()) => OstrelOps.invoke('forget_memory', { names }, context);

  expect(await forget(COMMON)).toMatchObject({ ok: false });
  expect([asked.mock.calls.length, state.memoryCore]).toEqual([0, before]);

  const [step] = dispatchOperations('好。[操作:忘掉 “陆明的事”、前男友]');
  expect(step).toEqual({ operation: 'forget_memory', args: { names: '“陆明的事”、前男友' } });
  // Both attempts share this run. The second gives the same names as a list, and has to be refused
  // without a new question, so just one call is recorded.
  const context = newRun();
  asked.mockResolvedValue(false);
  for (const names of ['“陆明的事”、前男友', ['陆明', '前男友']])
    expect(await forget(names, context)).toMatchObject({ ok: false, refused: true });
  expect(asked.mock.calls).toEqual([
    [
      `忘掉 陆明、前男友 —— 2026年12月1日 · 陆明来找她。（那天其余的留下）
用户的前男友在杭州
用户叫小满，和陆明住在一起（留下“用户叫小满”）
一提到陆明就沉默`,
      expect.any(AbortSignal),
    ],
  ]);
  expect(state.memoryCore).toEqual(before);

  // What was only said this evening won't be noted down.
  asked.mockResolvedValue(true);
  // Nothing in the memory names 周凯, yet the user is still asked, with the name itself as what
  // goes, and the name counts as forgotten from then on.
  expect(await forget(['周凯'])).toMatchObject({ ok: true, text: expect.stringContaining('别的称呼') });
  expect(asked.mock.lastCall![0]).toBe('忘掉 周凯 —— 周凯');
  expect(forgottenBeside()('周凯来了')).toBe(true);

  // Another device adds something while the user thinks.
  asked.mockReset().mockResolvedValue(true);
  // The first answer agrees to a list that is out of date by the time it arrives. A second
  // question has to follow, and only that one contains the added entry.
  asked.mockImplementationOnce(async () => {
    state.memoryCore.promise = ['陆明来了就告诉用户'];
    return true;
  });
  const { ok, text } = await forget(['陆明', '前男友']);
  expect(asked.mock.calls.map(([question]) => question.includes('告诉用户'))).toEqual([false, true]);
  expect([ok, state.userProfile.impression]).toEqual([true, '']);
  expect(state.memoryCore).toMatchObject({
    preference: ['用户养猫', '用户叫小满'],
    diary: [{ content: '我们看了海。' }],
  });
  expect(text).toMatch(/已经从长期记忆里删掉[^]*聊天记录里的原话还在[^]*1 个定时提醒/);
  // The result must not bring back the very names that were to be forgotten.
  expect(text).not.toMatch(/陆明|前男友/);
});
