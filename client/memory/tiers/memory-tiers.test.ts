/*
 * Checks how the room of a model's context is divided and filled: token estimates, stored sizes
 * and their repair, the remembered conversation, and which memories and messages end up warm, cold
 * or hot. The config tests go through the store, while `buildMemoryTiers` gets a memory core
 * directly and `hotWindow` gets conversations read back from the store. Store and app state are
 * shared by all tests, so both are set anew before each one.
 */
import { beforeEach, expect, test } from 'vitest';
import { estimateTokens } from '../../../common/memory-tiers.ts';
import { type DiaryEntry, emptyMemoryCore, type MemoryCore } from '../../../common/memory.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import { readConversations } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import {
  ensureMemoryConvFilter,
  loadMemoryTierConfig,
  memoryTierEffective,
  MEMORY_TIERS_DEFAULT,
  memoryTierFormatTokens,
  normalizeMemoryTierConfig,
  rememberMemoryConv,
  saveMemoryTierConfig,
} from './config.ts';
import { hotWindow } from './hot-windows.ts';
import { buildMemoryTiers, collectMemoryEntries } from './memory-tiers.ts';

/**
 * Has to be the key that `loadMemoryTierConfig` reads. With another one, the cases that expect the
 * defaults would still pass.
 */
const TIERS_KEY = 'ostrel_memory_tiers';

const conversation = (id: string, messages: ChatMessage[] = []): Conversation => ({ id, title: `话题${id}`, messages });

/**
 * The empty timestamp leaves the order to `date`; a test that needs a time of writing passes its
 * own.
 */
const diary = (content: string, date: string, more: Partial<DiaryEntry> = {}): DiaryEntry => ({
  date,
  content,
  essences: [],
  conversationId: 'a',
  conversationTitle: '',
  timestamp: '',
  ...more,
});

const core = (lists: Partial<MemoryCore>): MemoryCore => ({ ...emptyMemoryCore(), ...lists });

// The order of the conversations matters: with no choice remembered, the first one, `a`, is
// chosen.
beforeEach(() => {
  emptyStore();
  state.settings = freshSettings();
  state.conversations = [conversation('a'), conversation('b')];
  state.memoryFilterConvId = '';
});

// Each run of letters or digits is rounded up by itself: `你好 world 123!` is 2 + 2 + 1 and 1 for
// the sign, so 6. The ideographic space is white space and costs nothing. An emoji has two UTF-16
// units, so three of them are six signs, which make 2.
test.each([
  ['', 0],
  ['你好 world 123!', 6],
  ['abcdefghi', 3],
  ['。。。', 1],
  ['カナとひらがな', 7],
  ['ab你cd\u3000\n', 3],
  ['🎉🎉🎉', 2],
])('%j counts as %i tokens', (text, tokens) => expect(estimateTokens(text)).toBe(tokens));

// From 10,000 on the unit is 万, with one rounded decimal that is dropped when it is zero: 15,500
// is 1.55万 and reads 1.6万.
test.each([
  [9999, '9999'],
  [10_000, '1万'],
  [12_345, '1.2万'],
  [15_500, '1.6万'],
  [1_000_000, '100万'],
])('%i tokens read %s', (tokens, text) => expect(memoryTierFormatTokens(tokens)).toBe(text));

// Bad values are mended one by one instead of being discarded together: the string becomes a
// number, the negative size 0, and 9000 is cut to the context of 5000. Only unreadable JSON falls
// back to the defaults as a whole.
test.each([
  ['nothing', undefined, MEMORY_TIERS_DEFAULT],
  ['damage', '{"model', MEMORY_TIERS_DEFAULT],
  [
    'sizes of the first version',
    { hot_max_tokens: 300_000, warm_max_tokens: 800_000 },
    { ...MEMORY_TIERS_DEFAULT, warm_tokens: 600_000 },
  ],
  [
    'sizes that do not fit',
    { model_context_tokens: '5000', idle_tokens: -3, warm_tokens: 9000 },
    { model_context_tokens: 5000, idle_tokens: 0, warm_tokens: 5000 },
  ],
])('%s in the store', (_, stored, sizes) => {
  emptyStore(stored === undefined ? {} : { [TIERS_KEY]: stored });
  expect(loadMemoryTierConfig()).toEqual({ ...sizes, last_conv_id: '' });
});

// Idle 700 and warm 600 exceed the context of 1000 by 300. The size named by the second argument
// gives way and the other stays: 1000 - 600 leaves 400 idle, 1000 - 700 leaves 300 warm.
test('the handle that is moved too far yields', () => {
  const sizes = { model_context_tokens: 1000, idle_tokens: 700, warm_tokens: 600 };
  expect(normalizeMemoryTierConfig(sizes, 'idle_tokens')).toMatchObject({ idle_tokens: 400, warm_tokens: 600 });
  expect(normalizeMemoryTierConfig(sizes, 'warm_tokens')).toMatchObject({ idle_tokens: 700, warm_tokens: 300 });
});

test('the chosen conversation is kept over a restart and a change of sizes, until it is deleted', () => {
  expect(ensureMemoryConvFilter()).toBe('a');
  rememberMemoryConv('b');
  // Saving sizes must not wipe the remembered conversation, which is stored with them.
  saveMemoryTierConfig(MEMORY_TIERS_DEFAULT);
  // Stands for the restart: with the state empty, `b` can only come from the store.
  state.memoryFilterConvId = '';
  expect(ensureMemoryConvFilter()).toBe('b');
  state.conversations = [conversation('a')];
  expect(ensureMemoryConvFilter()).toBe('a');
  state.conversations = [];
  expect(ensureMemoryConvFilter()).toBe('');
});

// The two tiers share 800,000 tokens in both cases: 250,000 + 550,000, or all of it hot.
test('without memories that are written by themselves, the warm tier leaves its room to the hot one', () => {
  state.settings.autoMemory = false;
  expect(memoryTierEffective(MEMORY_TIERS_DEFAULT)).toMatchObject({ warm_tokens: 0, hot_tokens: 800_000 });
  state.settings.autoMemory = true;
  expect(memoryTierEffective(MEMORY_TIERS_DEFAULT)).toMatchObject({ warm_tokens: 250_000, hot_tokens: 550_000 });
});

test('the newest memories that fit are warm, all others cold', () => {
  const memories = core({
    diary: [
      diary('二'.repeat(2), '2026年1月1日'),
      diary('八'.repeat(8), '无日期', { timestamp: '2026-03-01T10:00:00.000Z' }),
      diary('五'.repeat(5), '2026年2月1日'),
    ],
  });
  // Newest first, 8 of the 10 tokens go to March, whose entry is placed by its timestamp.
  // February's 5 don't fit into the remaining 2, but January's 2 do. An entry that is too long
  // therefore doesn't end the warm tier; smaller, older ones may still get in.
  const { groups, counts } = buildMemoryTiers(memories, 10, state.conversations[0]!);
  expect(groups[0]!.warm).toMatchObject({ items: [{ tokens: 8 }, { tokens: 2 }], tokens: 10 });
  expect(groups[0]!.cold).toMatchObject({ items: [{ tokens: 5 }], tokens: 5 });
  expect(counts).toEqual({ warm: 2, cold: 1 });
});

test('each memory stands with its conversation, with the deleted ones, or for all', () => {
  const memories = core({
    diary: [
      diary('甲', '2026年1月1日'),
      diary('乙', '2026年1月2日', { conversationId: 'b' }),
      diary('丙', '', { conversationId: null }),
    ],
    plan: [
      { date: '明天', content: '去\n看海' },
      { date: '后天', content: ' ' },
      { date: '', content: '学琴' },
    ],
    pivotal_memory: ['初见'],
    promise: ['看雪', '  '],
  });
  // The budget of 1000 keeps everything warm, so only the grouping is tested.
  const shown = (chosen: Conversation | null) =>
    buildMemoryTiers(memories, 1000, chosen).groups.map(({ title, warm }) => [
      title,
      warm.items.map(({ text }) => text),
    ]);
  // None of these has a time, so the stable sort leaves them in the order of collection: diary,
  // texts, plans. Blank texts, and a plan with a date but blank content, count 0 tokens and are
  // dropped.
  const forAll = ['丙', '看雪', '初见', '明天 · 去 看海', '学琴'];
  expect(shown(state.conversations[0]!)).toEqual([
    ['话题a', ['甲']],
    ['全局记忆', forAll],
  ]);
  // With no conversation chosen, every memory that names one goes into the second group, newest
  // first.
  expect(shown(null)).toEqual([
    ['全局记忆', forAll],
    ['已删除的对话', ['乙', '甲']],
  ]);
});

test('a card has room for six keywords', () => {
  // The empty keyword is removed before the list is cut to six; otherwise it would take a place
  // and 六 would be missing.
  const essences = ['一', '', '二', '三', '四', '五', '六', '七'];
  const [entry] = collectMemoryEntries(core({ diary: [diary('甲', '', { essences })] }));
  expect(entry!.essences.join('')).toBe('一二三四五六');
});

// Counted from the end, 3 + 3 tokens fit into 7 and a third message would make 9. With room for 1,
// the newest is still taken whole, so the tier's tokens can exceed its capacity.
test.each([
  ['as many of the last as fit', 7, ['三三三', '四四四'], 6],
  ['the newest, even if it is too long', 1, ['四四四'], 3],
  ['all but what the user has never seen', 100, ['一一一', '三三三', '四四四'], 9],
])('of the messages, %s are hot', async (_, capacity, texts, tokens) => {
  // The tool's, the hidden and the blank message stand between the others to show that they are
  // skipped and don't end the window.
  const messages = [
    message('一一一', 'user'),
    message('二二二', 'tool'),
    message('隐藏的', 'user', { hidden: true }),
    message('三三三', 'ai'),
    message('空', 'user', { text: ' \n' }),
    message('四四四', 'user'),
  ];
  emptyStore({ [CONVERSATIONS_KEY]: [conversation('a', messages), conversation('b')] });
  // The second conversation has no messages and must give an empty slice.
  const slices = await Promise.all(readConversations([]).map((each) => hotWindow(each, capacity)));
  expect(slices.map(({ items }) => items.map((item) => item.message.text))).toEqual([texts, []]);
  expect(slices[0]!.tokens).toBe(tokens);
});
