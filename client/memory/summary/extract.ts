/** Has a model tell what of a dialogue is worth remembering. */
import { quoteTalk } from '../../../common/log-quotations.ts';
import { cutText } from '../../base/text.ts';
import { likelyRefusedFor, refusedFor } from '../../chat/refused-messages.ts';
import { staysOut } from '../../chat/withheld.ts';
import { serviceOf } from '../../providers/base-url.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { declinedError, hasDeclined } from '../../providers/chat/reply.ts';
import { type ChatTarget, freshReplyInfo, type RequestMessage } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import type { DiaryPersona } from '../personas.ts';
import { formatMemoryForPrompt } from '../prompt/index.ts';
import { forgottenFinder } from '../still-forgotten.ts';
import { readSummary, type Summary, summaryIsEmpty } from './answer.ts';
import { buildMemorySummaryRequest, CORRECTION, extractionPrompt } from './prompts.ts';
import { halvesOf, newestWithin, type Portion } from './reading.ts';

/** The newest diary entries that the model knows. */
export const DIARY_ENTRIES = 2;

/** The most characters of all messages together. A model that refuses the first amount gets the second. */
const AMOUNTS = [60_000, 6000] as const;

/** After so many refusals without an answer, what all requests have in common is the cause. */
const MOST_REFUSED = 12;

/**
 * Notes down a dialogue. If the service refuses that for its content, which may be chance, it is asked once more, without
 * what it is known to refuse, then without what was noted down before, and then for one half after the other. What is
 * refused in the end is missing.
 */
export async function extractFromAccepted(
  portion: Portion,
  writer: DiaryPersona,
  model: ChatTarget,
): Promise<Summary | null> {
  const known = formatMemoryForPrompt(DIARY_ENTRIES, state.memoryCore, writer);
  const isTaken = (message: ChatMessage) => !staysOut(message, serviceOf(model));
  const { before, fresh } = portion;
  const taken = { ...portion, before: before.filter(isTaken), fresh: fresh.filter(isTaken) };
  const whole: [Portion, string][] = [
    [portion, known],
    [taken, known],
    [{ ...taken, before: [] }, ''],
  ];
  const refusals: unknown[] = [];
  const extractPart = (part: Portion, memory: string) =>
    extract(part, memory, writer, model, refusals.length === 0).catch((error: unknown) => {
      if (likelyRefusedFor(error) !== 'content') throw error;
      refusals.push(error);
      return undefined;
    });
  for (const [part, memory] of whole) {
    const summary = await extractPart(part, memory);
    if (summary !== undefined) return summary;
  }

  const answers: (Summary | null)[] = [];
  // The later parts can only be understood with those before them.
  const read: ChatMessage[] = [];
  const parts = halvesOf({ ...taken, before: [] });
  for (let part = parts.shift(); part; part = parts.shift()) {
    let summary = await extractPart({ ...part, before: read }, '');
    // Words that nobody understands may say that it was too long.
    if (summary === undefined && read.length > 0 && !refusedFor(refusals.at(-1))) summary = await extractPart(part, '');
    if (summary !== undefined) {
      answers.push(summary);
      read.push(...part.fresh);
    } else if (answers.length > 0 || refusals.length < MOST_REFUSED) parts.unshift(...halvesOf(part));
  }
  if (answers.length === 0) throw refusals[0];
  if (read.length < fresh.length)
    console.warn(`[记忆] 服务商不接受其中 ${fresh.length - read.length} 条的内容，整理时略过`);
  const summaries = answers.filter((summary) => summary !== null);
  return summaries.length > 0 ? joinLists(summaries) : null;
}

/**
 * Asks the model for what is worth remembering. Null when it doesn't answer in the right form, even at the second time.
 */
async function extract(
  portion: Portion,
  known: string,
  { persona }: DiaryPersona,
  model: ChatTarget,
  mayGuess: boolean,
): Promise<Summary | null> {
  const dialogue = [...portion.before, ...portion.fresh];
  const find = forgottenFinder(dialogue);
  const system = extractionPrompt(persona, known, {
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
  const { reply, summary } = await ask(messages, persona, model, mayGuess).catch((error: unknown) => {
    const shorter = messagesWithin(AMOUNTS[1]);
    if (refusedFor(error) !== 'length' || shorter.length === messages.length) throw error;
    messages = shorter;
    return ask(messages, persona, model, mayGuess);
  });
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
  if (!corrected)
    console.warn('[记忆] 对话总结 JSON 解析失败（重试后仍失败），原始返回:', quoteTalk(cutText(reply, 300)));
  return corrected;
}

/** What a model answers, and the memories in it. Null when there are none in the right form. */
export async function ask(
  messages: RequestMessage[],
  persona: string,
  model: ChatTarget,
  mayGuess = true,
): Promise<{ reply: string; summary: Summary | null }> {
  const replyInfo = freshReplyInfo();
  const reply = await callChatAPI(messages, { replyInfo, mayGuess }, model);
  const summary = readSummary(reply, persona);
  // It may have declined before it had written down anything. The empty lists with which its answer begins don't mean that
  // there is nothing to remember.
  if (hasDeclined(replyInfo.finishReason) && (!summary || summaryIsEmpty(summary))) throw declinedError(replyInfo);
  return { reply, summary };
}

/** Joins summaries, or what they have added to the memory, list by list. */
export function joinLists<Lists extends object>(records: readonly Lists[]): Lists {
  const rows = records.flatMap((record): [string, unknown[]][] => Object.entries(record));
  const lists = [...new Set(rows.map(([list]) => list))];
  return Object.fromEntries(
    lists.map((list) => [list, rows.flatMap(([of, entries]) => (of === list && entries) || [])]),
  ) as Lists;
}
