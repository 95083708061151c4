/** Notes down what a conversation leaves to remember. */
import { emptyMemoryCore, type MemoryCore, memoryCoreIsEmpty } from '../../../common/memory.ts';
import { fullDate } from '../../base/days.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { cutText, DAY_MS } from '../../base/text.ts';
import { isLeftOutOfSummaries, noteRefused, refusedFor, refusalOf } from '../../chat/refused-messages.ts';
import { isAgentResult } from '../../chat/turn/agent-results.ts';
import { changeConversation } from '../../conversation/lifecycle/conversations.ts';
import { serviceOf } from '../../providers/base-url.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { declinedError, hasDeclined } from '../../providers/chat/reply.ts';
import { memoryChatSettings } from '../../providers/models/pairs.ts';
import { type ChatTarget, freshReplyInfo, type ReplyInfo, type RequestMessage } from '../../providers/types.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { conversationTitle, historyEnd, loadHistory } from '../../state/conversation-records.ts';
import { timeOfMessage } from '../../state/message-time.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { readMemoryFirst } from '../core.ts';
import { todayDateStr } from '../days.ts';
import { getRecentDiary } from '../entries.ts';
import { forgottenBeside, forgottenFinder } from '../forgetting.ts';
import { type DiaryPersona, personaOf } from '../personas.ts';
import { formatMemoryForPrompt } from '../prompt/index.ts';
import { readSummary, type Summary, summaryIsEmpty } from './answer.ts';
import { type SummarySource, untoldRows } from './merge-diary.ts';
import { CAPS, saveMemoryCoreFromSummary } from './merge.ts';
import {
  buildMemorySummaryRequest,
  CONSOLIDATION_PROMPT,
  consolidationRequest,
  CORRECTION,
  extractionPrompt,
} from './prompts.ts';
import { newestWithin, type Portion, portionsOf } from './reading.ts';
import { fulfilWishes, withoutForgottenIn } from './wishes.ts';

export type SummaryResult =
  /**
   * `noted` is what the conversation has added to the memory. Even if that is nothing, older entries may have changed.
   */
  { ok: true; noted: MemoryCore; isChanged: boolean } | { ok: false; reason: 'empty' | 'busy' | 'parse-fail' };

const MEMORY_SUMMARY_LENGTH = 80;
const DIARY_ENTRIES = 2;

/** The most characters of all messages together. A model that refuses the first amount gets the second. */
const AMOUNTS = [60_000, 6000] as const;
const TOO_LONG = [400, 413];
/** Of so few messages, nobody looks for the one that the service refuses: each accepted part costs a request. */
const SMALL_PART = 10;

/** Summarises a conversation into the memory. Throws when the model can't be asked. */
export async function requestMemorySummary(conversationId: string): Promise<SummaryResult> {
  const conversation = findConversation(conversationId);
  if (!conversation || historyEnd(conversation, 1).length === 0) return { ok: false, reason: 'empty' };
  if (state.memorySummaryRunning) return { ok: false, reason: 'busy' };
  state.memorySummaryRunning = true;
  try {
    return await summarise(conversation);
  } finally {
    state.memorySummaryRunning = false;
  }
}

async function summarise(conversation: Conversation): Promise<SummaryResult> {
  const count = Math.max(MEMORY_SUMMARY_LENGTH, 2 * state.settings.memoryEvery);
  // The user may choose another model or persona meanwhile.
  const [model, writer] = [memoryChatSettings(), personaOf(conversation)];
  const isSaid = (message: ChatMessage) =>
    message.role !== 'tool' &&
    !message.hidden &&
    !isAgentResult(message) &&
    !isLeftOutOfSummaries(message, serviceOf(model));
  const history = await loadHistory(conversation);
  const summarisedTo = history.findLast(({ role }) => role === 'user')?.id;
  // What is noted down without it would replace today's entry.
  await readMemoryFirst();
  const portions = portionsOf(conversation, history, isSaid, count);
  if (portions.length === 0) return { ok: false, reason: 'empty' };

  console.log(`[记忆] 开始总结对话「${conversation.title || '未命名'}」...`);
  const noted: MemoryCore[] = [];
  let isChanged = false;
  for (const portion of portions) {
    const result = await noteDown(conversation, portion, writer, model);
    if (!result.ok) return result;
    noted.push(result.noted);
    isChanged ||= result.isChanged;
    // If the next portion fails, this one isn't paid for again.
    const readTo =
      portion === portions.at(-1) ? summarisedTo : portion.fresh.findLast(({ role }) => role === 'user')!.id;
    changeConversation(conversation.id, (read) => (read.summarisedTo = readTo));
  }
  return { ok: true, noted: joined(noted), isChanged };
}

/** Notes down one portion of the conversation, and joins that with the memory. */
async function noteDown(
  conversation: Conversation,
  portion: Portion,
  writer: DiaryPersona,
  model: ChatTarget,
): Promise<SummaryResult> {
  const { isOutdated } = portion;
  const dialogue = [...portion.before, ...portion.fresh];
  const { persona } = writer;
  const known = state.memoryCore;
  const answer = await extractFromAccepted(portion, writer, model);
  if (!answer) return { ok: false, reason: 'parse-fail' };
  const { forget: wishes = [], ...told } = answer;
  const hasForgotten = await fulfilWishes(wishes, portion.fresh, persona);
  const withoutForgotten = (summary: Summary) => withoutForgottenIn(summary, dialogue, known);
  const noted = withoutForgotten(told);
  const source = sourceOf(conversation, dialogue, writer);
  const fresh = { ...noted, diary: untoldRows(noted.diary ?? [], state.memoryCore.diary, source) };

  const shown = shownMemory(conversation.id, fresh);
  const bringsNothing = summaryIsEmpty(fresh);
  // The lists may still hold what is no longer true. Of the diary, only days change of which there is something new.
  const canTidy = !memoryCoreIsEmpty(bringsNothing ? { ...shown, diary: [] } : shown);
  // What is old brings nothing up to date.
  const tidied = canTidy && (bringsNothing || !isOutdated) ? await consolidate(shown, fresh, persona, model) : null;
  if (bringsNothing && canTidy && !tidied) return { ok: false, reason: 'parse-fail' };
  const { added, gone } = saveMemoryCoreFromSummary({
    source: findConversation(conversation.id) && source,
    // The user may have wanted more forgotten meanwhile.
    fresh: withoutForgotten(fresh),
    shown,
    tidied: tidied && withoutForgotten(tidied),
    isOutdated,
  });
  const isChanged = hasForgotten || !memoryCoreIsEmpty(added) || !memoryCoreIsEmpty(gone);
  return { ok: true, noted: bringsNothing ? emptyMemoryCore() : added, isChanged };
}

function sourceOf(conversation: Conversation, dialogue: readonly ChatMessage[], writer: DiaryPersona): SummarySource {
  const title = conversationTitle(conversation);
  return {
    conversationId: conversation.id,
    conversationTitle: forgottenBeside()(title) ? '' : title,
    timestamp: new Date().toISOString(),
    said: saidDays(dialogue),
    ...writer,
  };
}

/**
 * Notes down a dialogue, and where the service refuses it for its content, the halves of that part one by one. What is
 * still refused in the end is missing, in later summaries, too.
 */
async function extractFromAccepted(portion: Portion, writer: DiaryPersona, model: ChatTarget): Promise<Summary | null> {
  const answers: (Summary | null)[] = [];
  const refused: ChatMessage[] = [];
  const parts = [portion];
  let failure: unknown;
  for (let part = parts.shift(); part; part = parts.shift()) {
    try {
      answers.push(await extract(part, writer, model));
    } catch (error) {
      if (refusedFor(error) !== 'content') throw error;
      failure = error;
      const { before, fresh } = part;
      const middle = Math.ceil(fresh.length / 2);
      const without = (...rest: ChatMessage[][]) =>
        parts.unshift(...rest.map((half) => ({ ...part, before: [], fresh: half })));
      if (before.length > 0) without([...fresh]);
      else if (fresh.length > SMALL_PART) without(fresh.slice(0, middle), fresh.slice(middle));
      else refused.push(...fresh);
    }
  }
  // What all requests have in common may be the cause, such as the memory.
  if (answers.length === 0) throw failure;
  if (refused.length > 0) console.warn(`[记忆] 服务商不接受其中 ${refused.length} 条的内容，整理时略过`);
  const service = serviceOf(model);
  // What was too long for a dialogue still is.
  const news = refused.filter((message) => !refusalOf(message, service));
  noteRefused(service, new Map(news.map((message) => [message, 'summary'])));
  const summaries = answers.filter((summary) => summary !== null);
  return summaries.length > 0 ? joined(summaries) : null;
}

/** Joins records of lists, list by list. */
function joined<Lists extends object>(records: readonly Lists[]): Lists {
  const rows = records.flatMap((record): [string, unknown[]][] => Object.entries(record));
  const lists = [...new Set(rows.map(([list]) => list))];
  return Object.fromEntries(
    lists.map((list) => [list, rows.flatMap(([of, entries]) => (of === list && entries) || [])]),
  ) as Lists;
}

/**
 * Asks the model for what is worth remembering. Null when it doesn't answer in the right form, even at the second time.
 */
async function extract(portion: Portion, writer: DiaryPersona, model: ChatTarget): Promise<Summary | null> {
  const { persona } = writer;
  const dialogue = [...portion.before, ...portion.fresh];
  const find = forgottenFinder(dialogue);
  const system = extractionPrompt(persona, formatMemoryForPrompt(DIARY_ENTRIES, state.memoryCore, writer), {
    hasRead: portion.before.length > 0,
    isOutdated: portion.isOutdated,
    forgotten: find(dialogue.map(({ text }) => text).join('\n')),
  });
  const request = buildMemorySummaryRequest(persona);
  const messagesWithin = (amount: number): RequestMessage[] => [
    { role: 'system', content: system },
    ...newestWithin(portion, amount),
    { role: 'user', content: request },
  ];
  let messages = messagesWithin(AMOUNTS[0]);
  const replyInfo = freshReplyInfo();
  const reply = await callChatAPI(messages, { replyInfo }, model).catch((error: unknown) => {
    const shorter = messagesWithin(AMOUNTS[1]);
    const refusal = refusedFor(error);
    // Some services don't say what is wrong.
    const mayBeTooLong = !refusal && error instanceof ClientApiError && TOO_LONG.includes(error.status);
    if (!(refusal === 'length' || mayBeTooLong) || shorter.length === messages.length) throw error;
    messages = shorter;
    return callChatAPI(messages, { replyInfo }, model);
  });
  const summary = readSummary(reply, persona);
  throwIfDeclined(replyInfo, summary);
  if (summary) return summary;

  console.warn('[记忆] 对话总结 JSON 解析失败，重试一次');
  const correction: RequestMessage[] = [
    { role: 'assistant', content: cutText(reply, 2000) },
    { role: 'user', content: CORRECTION },
  ];
  const secondReply = await callChatAPI([...messages, ...correction], {}, model).catch((error: unknown) => {
    console.warn('[记忆] 重试总结请求失败:', error);
    return '';
  });
  const corrected = readSummary(secondReply, persona);
  if (!corrected) console.warn('[记忆] 对话总结 JSON 解析失败（重试后仍失败），原始返回:', cutText(reply, 300));
  return corrected;
}

/**
 * Throws when the model declined before it had written down anything: the empty lists with which its answer begins don't
 * mean that there is nothing to remember.
 */
function throwIfDeclined(replyInfo: ReplyInfo, summary: Summary | null) {
  if (hasDeclined(replyInfo.finishReason) && (!summary || summaryIsEmpty(summary))) throw declinedError(replyInfo);
}

/** The days on which something was said, each with the time of its last message. */
function saidDays(dialogue: readonly ChatMessage[]): Map<string, number> {
  // The clock may have been wrong: a diary of next year would be the newest one until then.
  const hasBeen = (time: number) => time > 0 && time < Date.now() + DAY_MS;
  const times = dialogue.map(timeOfMessage).filter(hasBeen);
  return new Map(times.sort((one, other) => one - other).map((time) => [fullDate(new Date(time)), time]));
}

/** The number of a list's older entries that the model sees beside the newest. */
const OLDER = 20;

/**
 * The part of the memory that the model joins with the summary, since a memory of years would fill the request: some of
 * each list, and the diary entries that will change.
 */
function shownMemory(conversationId: string, { diary = [] }: Summary): MemoryCore {
  const { promise, preference, plan, motivation, pivotal_memory } = state.memoryCore;
  const days = new Set([todayDateStr(), ...diary.map(({ date }) => date)]);
  const own = state.memoryCore.diary.filter((entry) => entry.conversationId === conversationId && days.has(entry.date));
  const shown = new Set([...getRecentDiary(DIARY_ENTRIES), ...own]);
  return {
    diary: [...shown],
    promise: newestAndSomeOlder(promise, CAPS.promise),
    preference: newestAndSomeOlder(preference, CAPS.preference),
    plan: newestAndSomeOlder(plan, CAPS.plan),
    motivation: newestAndSomeOlder(motivation, CAPS.motivation),
    pivotal_memory: newestAndSomeOlder(pivotal_memory, CAPS.pivotal_memory),
  };
}

/**
 * The newest entries, and older ones that differ from time to time: what no model ever sees again would stay for good.
 */
function newestAndSomeOlder<Entry>(list: readonly Entry[], newest: number): Entry[] {
  const older = list.slice(0, -newest);
  const start = Math.floor(Math.random() * older.length);
  return [...[...older.slice(start), ...older.slice(0, start)].slice(0, OLDER), ...list.slice(-newest)];
}

/**
 * Joins the memory with what is new. Null when that fails: the new is noted down all the same. With nothing new, it
 * throws.
 */
async function consolidate(
  shown: MemoryCore,
  fresh: Summary,
  persona: string,
  model: ChatTarget,
): Promise<Summary | null> {
  console.log('[记忆] 进行递归整合...');
  const messages: RequestMessage[] = [
    { role: 'system', content: CONSOLIDATION_PROMPT },
    { role: 'user', content: consolidationRequest(shown, fresh) },
  ];
  try {
    const replyInfo = freshReplyInfo();
    const tidied = readSummary(await callChatAPI(messages, { replyInfo }, model), persona);
    throwIfDeclined(replyInfo, tidied);
    if (!tidied) console.warn('[记忆] 递归整合 JSON 解析失败，使用当前总结');
    return tidied;
  } catch (error) {
    if (summaryIsEmpty(fresh)) throw error;
    console.warn('[记忆] 递归整合请求失败，使用当前总结:', error);
    return null;
  }
}
