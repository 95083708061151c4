/**
 * What the persona does with her memory: she notes down a conversation, forgets what the user wants forgotten, and looks
 * up what was really said.
 */
import { type MemoryEntry, planText } from '../../../common/memory.ts';
import { cutEnd, SENTENCES } from '../../../common/text.ts';
import { finderOfWords, forget, forgettable, lossesWith } from '../../memory/forgetting.ts';
import { runManualMemorySummary } from '../../memory/page/manual-summary.ts';
import { runRecallSearch } from '../../memory/recall-search/index.ts';
import { findConversation } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { literalText } from '../../ui/modal/literal.ts';
import type { OperationContext, OperationDefinition, OperationResult } from '../operation.ts';
import { listScheduledTasks } from '../tasks/tasks.ts';
import { askForConsent, failureOf, type Question } from './server-requests.ts';

/**
 * Defines three memory operations as plain objects: their texts for the model and the user, and an
 * `execute` for each. Organising and recall only read their arguments and hand over to the summary
 * and the search, tied to the run's conversation. Forgetting does its work here: the names are
 * split and filtered, the entries they would cost are listed, the user consents to that very list,
 * and only then does `forget` run. The raw arguments come from a model, so `namesIn` and
 * `wantedIn` bring them into shape both for display and for execution.
 */
const RECALL_MANUAL = `## recall_search 回忆检索
用户问起过去（说过什么、某天的原话、还记不记得）时用它：它搜索磁盘上完整的对话和日记。除此之外，你只看得到压缩过的记忆和最近的对话，更早的事先搜再答；日记是转述，不能当作原话。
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

/**
 * Used as the tag, in the manual and in the advice after an empty call, so that she reads the same
 * form everywhere.
 */
const FORGET_TAG = '[操作:忘掉 称呼、另一个称呼]';

const FORGET_MANUAL = `## forget_memory 忘掉
用户要你忘掉一个人或一件事、当没说过时，就用它，不必先问：长期记忆里提到它的内容，会先列给用户看，他同意了才删。删掉的找不回来，以后也不再记。
names 写全专指这个人或这件事的称呼，对话里的和你记忆里的都要，比如他的名字和“前男友”。要忘掉的只是某个人的一件事，就只写专指这件事的词，不写这个人，不然他的一切都会列进去。不写你自己和用户的名字，也不写“事情”“今天”这类到处都有的词。
用户只是不想再聊、不想再听你提起，不用它，别再提就好。
标签写法：${FORGET_TAG}。`;

const NO_NAMES = { failure: '没有写要忘掉谁或什么事，所以什么也没删。', advice: `写成 ${FORGET_TAG}。` };

export const FORGET: OperationDefinition = {
  name: 'forget_memory',
  tool: 'forget_memory',
  ns: 'app',
  desc: '忘掉：用户要你从此忘掉某个人或某件事、当没说过时，从长期记忆里删掉它。要删的内容会先列给用户看，他同意了才删。用户只是不想再聊到它，不要用。',
  schema: {
    type: 'object',
    properties: {
      names: {
        type: 'array',
        items: { type: 'string' },
        description:
          '专指这个人或这件事的所有称呼，对话里的和记忆里的都要，如他的名字和「前男友」；只忘掉某个人的一件事时，写专指这件事的词，不写这个人',
      },
    },
    required: ['names'],
  },
  risk: 'safe',
  isAnswer: true,
  hints: ['忘了', '忘掉', '忘记', '没说过', '别记'],
  manual: FORGET_MANUAL,
  tag: FORGET_TAG,
  tagWords: {
    usual: '忘掉',
    start: /^(?:忘掉|忘记|忘了)/,
    // The names stay one string here. `namesIn` splits them later, so a tag and a tool call take
    // the same path from there on.
    read: (names) => (names ? { args: { names } } : NO_NAMES),
  },
  shownAs: (args) => ({ kind: 'write', title: '忘掉', summary: namesIn(args).join('、') }),
  async execute(args, context): Promise<OperationResult> {
    // Whatever this filter drops is gone for the list, the question and the deletion alike, so all
    // three speak of the same names.
    const names = forgettable(namesIn(args), conversationBotName(findConversation(context.run.conversationId)));
    if (names.length === 0) return { ok: false, text: NO_SUCH_NAMES };
    let losses: string;
    try {
      losses = await agreedLosses(context, names);
    } catch (error) {
      // A refusal ends up here, as does a failure while the losses are listed. Either way `forget`
      // isn't reached and nothing is deleted.
      return failureOf(error);
    }
    // Runs even if the list was empty, since the user has then agreed that these names won't be
    // noted in future.
    await forget(names);
    return { ok: true, text: [losses ? FORGOTTEN : NOT_KNOWN, TALK_STAYS, ...remindersOf(names)].join('\n') };
  },
};

/**
 * What goes with the user's consent; empty if nothing has been noted down yet. They are asked again if the memory has
 * changed meanwhile. Throws if they refuse.
 */
async function agreedLosses(context: OperationContext, names: readonly string[], seen?: string): Promise<string> {
  const losses = await shownLosses(names);
  // On the first pass `seen` is undefined, so even an empty list differs from it and the user is
  // asked. Only a list that equals the one just agreed to gets through.
  if (losses === seen) return losses;
  await askForConsent(context, questionBeforeForgetting(names.join('、'), losses), losses || names.join('、'));
  // With list A agreed to and B found afterwards, they are asked about B. If the next look finds B
  // again, B is returned.
  return agreedLosses(context, names, losses);
}

const MAX_NAMES = 40;

/**
 * An empty `losses` turns this into a harmless question: not dangerous, no note, and the names
 * themselves stand where the entries would. The title cuts long names, but `literal` or `note`
 * still holds them in full.
 */
const questionBeforeForgetting = (names: string, losses: string): Question => ({
  action: `忘掉 ${literalText(cutEnd(names, MAX_NAMES))}`,
  dangerous: losses !== '',
  message: losses ? 'AI 想从它的长期记忆里**永久删除**：' : 'AI 的长期记忆里还没有这些，它想以后也不记：',
  literal: losses || names,
  note: losses && `删除后**无法恢复**，以后也不再记：${literalText(names)}`,
  waiting: losses ? '⚠️ 删除不可恢复，正在等用户确认…' : '正在等用户确认…',
  allowed: '用户已允许，正在忘掉…',
  refused: '用户没有允许，所以什么也没忘掉。',
});

/** What the user reads of all that would go, a line each. */
async function shownLosses(names: readonly string[]): Promise<string> {
  const find = finderOfWords(names);
  const textOf = (entry: MemoryEntry) => (typeof entry === 'string' ? entry : planText(entry));
  // An entry without a remainder is shown whole. A text, or a plan without `essences`, is shown
  // along with what stays of it.
  const shown = ([entry, left]: [MemoryEntry, MemoryEntry | null]) => {
    if (!left) return textOf(entry);
    if (typeof entry === 'string' || !('essences' in entry)) return `${textOf(entry)}（留下“${textOf(left)}”）`;
    // Of a day with `essences`, only the sentences that hold a name are shown. If there are none,
    // the hit lies outside the content, and the fallback words say so.
    const sentences = entry.content.match(SENTENCES)?.filter((sentence) => find(sentence).length > 0) ?? [];
    return `${planText({ ...entry, content: sentences.join('') || '标题和关键词' })}（那天其余的留下）`;
  };
  // `agreedLosses` compares this text to notice changes, so equal losses must give equal text.
  // Without losses it is empty.
  return [...(await lossesWith(names))].map(shown).join('\n');
}

/** She can't cancel them. */
function remindersOf(names: readonly string[]): string[] {
  const find = finderOfWords(names);
  const count = listScheduledTasks().filter(({ content }) => find(content).length > 0).length;
  // Only the count is told, not the reminders' content, which would bring the forgotten names back
  // into the conversation.
  return count > 0
    ? [`还有 ${count} 个定时提醒提到它，你取消不了。告诉用户，可以在「设置 → 能力 → 定时任务」里取消。`]
    : [];
}

/**
 * Answers both a call without names and one whose names were all filtered out.
 */
const NO_SUCH_NAMES =
  '什么也没删：names 里没有专指一个人或一件事的称呼。请写他的名字或说法，每个至少两个字，不写用户和你自己的名字，也不写到处都有的词。';

/** Models write a list, or a text with all names. */
const namesIn = ({ names }: Record<string, unknown>): string[] =>
  [names]
    .flat()
    .flatMap((name) => textOf(name).split(/[、，,；;|\n]/))
    .map((name) => name.replace(/^[\s"“「『]+|[\s"”」』]+$/g, ''))
    .filter(Boolean);

// Without the names: this stays in the conversation.
const FORGOTTEN = '用户同意了，已经从长期记忆里删掉，以后也不再记。';
const NOT_KNOWN = '长期记忆里没有这样的称呼，用户同意以后也不记。如果你的记忆用别的称呼说到它，请用那些称呼再忘一次。';
const TALK_STAYS =
  '下一步：用你自己的话对用户说，已经忘了；再说一声，聊天记录里的原话还在，他在对话列表里删掉那段对话，它们才会消失。不要再说出那个名字。';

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
  // The summary joins whatever is given, while the action names just the first: with a date and a
  // conversation but no query, it shows the date.
  shownAs(args) {
    const { query, date, conversation } = wantedIn(args);
    return {
      kind: 'search',
      title: '回忆检索',
      summary: [query, date, conversation].filter(Boolean).join(' · '),
      action: `回忆检索 ${query || date || conversation}`,
    };
  },
  execute: (args, { run }) => runRecallSearch(wantedIn(args), findConversation(run.conversationId), run.signal),
};

/**
 * Missing, null or object values become empty text, and a number such as 2026 becomes "2026", so
 * display and search work on the same three strings.
 */
const wantedIn = ({ query, date, conversation }: Record<string, unknown>) => ({
  query: textOf(query),
  date: textOf(date),
  conversation: textOf(conversation),
});

/** A text argument. Models also send numbers and null. */
const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
