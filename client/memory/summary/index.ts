/** Notes down what a conversation leaves to remember. */
import { type MemoryCore, memoryCoreIsEmpty } from '../../../common/memory.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { cutText } from '../../base/text.ts';
import { callChatAPI } from '../../chat/call-chat.ts';
import { memoryChatSettings } from '../../chat/models/pairs.ts';
import { NO_WORDS } from '../../chat/prompt/dialogue.ts';
import { isAgentResult } from '../../chat/turn/tool-replies.ts';
import type { ChatTarget, RequestMessage } from '../../chat/types.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { conversationTitle, historyEnd, loadHistory } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { refreshMemoryCore } from '../core.ts';
import { todayDateStr } from '../days.ts';
import { getRecentDiary } from '../entries.ts';
import { formatMemoryForPrompt } from '../prompt/index.ts';
import { readSummary, type Summary, summaryIsEmpty } from './answer.ts';
import { CAPS, saveMemoryCoreFromSummary } from './merge.ts';
import {
  buildMemorySummaryRequest,
  CONSOLIDATION_PROMPT,
  consolidationRequest,
  CORRECTION,
  extractionPrompt,
} from './prompts.ts';

export type SummaryResult = { ok: true } | { ok: false; reason: 'empty' | 'busy' | 'parse-fail' };

const MEMORY_SUMMARY_LENGTH = 80;
const DIARY_ENTRIES = 2;

/** Of a long text that the user has pasted, the beginning tells what it was about. */
const MAX_MESSAGE = 4000;
/** In all messages together, the newest first. A model that refuses the first amount gets the second. */
const AMOUNTS = [60_000, 6000] as const;
const TOO_LONG = [400, 413];

/** Throws when the model can't be asked. */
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
  // What was said since the last summary, and some of what it has read already.
  const count = Math.max(MEMORY_SUMMARY_LENGTH, 2 * state.settings.memoryEvery);
  const isSaid = (message: ChatMessage) => message.role !== 'tool' && !message.hidden && !isAgentResult(message);
  const dialogue = (await loadHistory(conversation)).filter(isSaid).slice(-count);
  if (!dialogue.some(({ role }) => role === 'user')) return { ok: false, reason: 'empty' };
  // It may not be loaded yet, and what is noted down now would replace today's entry.
  if (memoryCoreIsEmpty(state.memoryCore)) await refreshMemoryCore();

  console.log(`[记忆] 开始总结对话「${conversation.title || '未命名'}」...`);
  // The user may choose another model or persona meanwhile.
  const [model, persona] = [memoryChatSettings(), conversationBotName(conversation)];
  const fresh = await extract(dialogue, persona, model);
  if (!fresh) return { ok: false, reason: 'parse-fail' };
  if (summaryIsEmpty(fresh)) return { ok: true };

  const shown = shownMemory(conversation.id, fresh);
  const tidied = memoryCoreIsEmpty(shown) ? null : await consolidate(shown, fresh, persona, model);
  const source = {
    conversationId: conversation.id,
    conversationTitle: conversationTitle(conversation),
    timestamp: new Date().toISOString(),
  };
  saveMemoryCoreFromSummary({ source: findConversation(conversation.id) && source, fresh, shown, tidied });
  return { ok: true };
}

/** Null when the model doesn't answer in the form that it was asked for, even at the second time. */
async function extract(dialogue: readonly ChatMessage[], persona: string, model: ChatTarget): Promise<Summary | null> {
  const system = extractionPrompt(persona, formatMemoryForPrompt(DIARY_ENTRIES));
  const request = buildMemorySummaryRequest(persona);
  const messagesWithin = (amount: number): RequestMessage[] => [
    { role: 'system', content: system },
    ...newestWithin(dialogue, amount),
    { role: 'user', content: request },
  ];
  let messages = messagesWithin(AMOUNTS[0]);
  const reply = await callChatAPI(messages, {}, model).catch((error: unknown) => {
    const shorter = messagesWithin(AMOUNTS[1]);
    const isTooLong = error instanceof ClientApiError && TOO_LONG.includes(error.status);
    if (!isTooLong || shorter.length === messages.length) throw error;
    messages = shorter;
    return callChatAPI(messages, {}, model);
  });
  const summary = readSummary(reply, persona);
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

/** The newest messages that fit, but at least the last. */
function newestWithin(dialogue: readonly ChatMessage[], amount: number): RequestMessage[] {
  const messages: RequestMessage[] = [];
  let left = amount;
  for (const { role, text } of dialogue.toReversed()) {
    const content = cutText(text, MAX_MESSAGE) || NO_WORDS;
    left -= content.length;
    if (left < 0 && messages.length > 0) break;
    messages.unshift({ role: role === 'user' ? 'user' : 'assistant', content });
  }
  return messages;
}

/**
 * What the summary is to be joined with: the newest of each list, since a memory of years would fill the request, and of
 * the diary also the entries that it will change.
 */
function shownMemory(conversationId: string, { diary = [] }: Summary): MemoryCore {
  const { promise, preference, plan, motivation, pivotal_memory } = state.memoryCore;
  const days = new Set([todayDateStr(), ...diary.map(({ date }) => date)]);
  const own = state.memoryCore.diary.filter((entry) => entry.conversationId === conversationId && days.has(entry.date));
  const shown = new Set([...getRecentDiary(DIARY_ENTRIES), ...own]);
  return {
    diary: [...shown],
    promise: promise.slice(-CAPS.promise),
    preference: preference.slice(-CAPS.preference),
    plan: plan.slice(-CAPS.plan),
    motivation: motivation.slice(-CAPS.motivation),
    pivotal_memory: pivotal_memory.slice(-CAPS.pivotal_memory),
  };
}

/** Null when that has failed in any way. What the conversation has brought is noted down all the same. */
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
    const tidied = readSummary(await callChatAPI(messages, {}, model), persona);
    if (!tidied) console.warn('[记忆] 递归整合 JSON 解析失败，使用当前总结');
    return tidied;
  } catch (error) {
    console.warn('[记忆] 递归整合请求失败，使用当前总结:', error);
    return null;
  }
}
