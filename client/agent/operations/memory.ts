/** What the persona does with her memory: she notes down a conversation, and looks up what was really said. */
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { findConversation } from '../../state/app-state.ts';
import type { OperationDefinition } from '../ops.ts';

const RECALL_MANUAL = `## recall_search 回忆检索
用户问起过去（说过什么、某天的原话、还记不记得）时用它：它搜索磁盘上完整的对话和日记。除此之外，你只看得到压缩过的记忆和最近 12 条原文，更早的事先搜再答；日记是转述，不能当作原话。
参数至少给一个：query（原话里出现过的关键词）、date（日期，如 10月24日、2026-10-24、10-24，或整个月，如 2026年10月；也可以是昨天、上周三、上个月这类说法）、conversation（对话标题里的关键词）。
关键词要独特，比如人名、地名、少见的词；常见的词命中太多，会被截断。只给日期时，先由当天的日记找到对话，再用日记的关键词找到原话。
引用找到的片段，并说明出自哪段对话；没找到就如实说，不要编造。`;

export const ORGANISE_MEMORY: OperationDefinition = {
  name: 'app_memory',
  tool: 'organize_memory',
  ns: 'app',
  desc: '整理当前对话的记忆：把这段经历压缩后汇入长期记忆。',
  risk: 'safe',
  isAnswer: true,
  hints: ['记忆', '整理一下', '记下来'],
  manual: '整理当前对话的记忆：把这段经历压缩后汇入长期记忆。用户主动要求时用。',
  tag: '[操作:整理记忆]',
  tagWords: { usual: '整理记忆', start: /^(?:整理记忆|记忆整理)/ },
  shownAs: (_, { conversationId }) => ({
    kind: 'write',
    title: '整理记忆',
    summary: findConversation(conversationId)?.title ?? '',
  }),
  execute: (_, { run }) => runManualMemorySummary(run.conversationId),
};

export const RECALL: OperationDefinition = {
  name: 'recall_search',
  tool: 'recall_search',
  ns: 'app',
  desc: '回忆检索：按关键词或日期在**过去的对话原话与日记**里找回原文（用户问「我们之前说过什么／原话是什么／那天聊了什么」时用它，不要凭记忆转述当原话）。',
  schema: {
    type: 'object',
    properties: {
      query: { type: 'string', description: '关键词（原话里出现过的话）；省略则按日期/对话定位' },
      date: {
        type: 'string',
        description: '日期，支持「10月24日」「2026-10-24」「10/24」「昨天」「上周三」「上个月」',
      },
      conversation: { type: 'string', description: '对话标题关键词（可选，只在那段对话里找）' },
    },
    required: [],
  },
  risk: 'safe',
  isAnswer: true,
  indexHidden: true,
  manual: RECALL_MANUAL,
  shownAs(args) {
    const { query, date, conversation } = wantedIn(args);
    return {
      kind: 'search',
      title: '回忆检索',
      summary: [query, date, conversation].filter(Boolean).join(' · '),
      action: `回忆检索 ${query || date || conversation}`,
    };
  },
  execute: (args, { run }) => runRecallSearch(wantedIn(args), findConversation(run.conversationId)),
};

const wantedIn = ({ query, date, conversation }: Record<string, unknown>) => ({
  query: textOf(query),
  date: textOf(date),
  conversation: textOf(conversation),
});

/** A text argument. Models also send numbers and null. */
const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
