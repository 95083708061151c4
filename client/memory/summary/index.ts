/** Notes down what a conversation leaves to remember. */
import { isAgentResult } from '../../../common/agent-results.ts';
import type { Memory } from '../../../common/forgotten.ts';
import { quoteTalk } from '../../../common/log-quotations.ts';
import { emptyMemoryCore, MEMORY_KINDS, type MemoryCore, memoryCoreIsEmpty } from '../../../common/memory.ts';
import { isReminder, timeOfMessage } from '../../../common/message-time.ts';
import { fullDate } from '../../base/days.ts';
import { DAY_MS } from '../../base/text.ts';
import { isSpoken } from '../../chat/needed-history.ts';
import { changeConversation } from '../../conversation/lifecycle/conversations.ts';
import { memoryChatSettings } from '../../providers/models/pairs.ts';
import type { ChatTarget } from '../../providers/types.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { conversationTitle, hasMessages, requireHistory } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { readMemoryFirst } from '../core.ts';
import { withoutForgotten } from '../forgetting.ts';
import { type DiaryPersona, personaOf } from '../personas.ts';
import { forgottenBeside, forgottenFinder } from '../still-forgotten.ts';
import { type Summary, summaryIsEmpty } from './answer.ts';
import { consolidate, shownMemory } from './consolidate.ts';
import { extractFromAccepted, joinLists } from './extract.ts';
import { type SummarySource, untoldRows } from './merge-diary.ts';
import { saveMemoryCoreFromSummary } from './merge.ts';
import { BEFORE, type Portion, portionsOf } from './reading.ts';

export type SummaryResult =
  /**
   * `noted` is what the conversation has added to the memory. Even if that is nothing, older entries may have changed.
   */
  { ok: true; noted: MemoryCore; isChanged: boolean } | { ok: false; reason: 'empty' | 'busy' | 'parse-fail' };

const MEMORY_SUMMARY_LENGTH = 80;

/** Summarises a conversation into the memory. Throws when the model or the server can't be asked. */
export async function requestMemorySummary(conversationId: string): Promise<SummaryResult> {
  const conversation = findConversation(conversationId);
  if (!conversation || !hasMessages(conversation)) return { ok: false, reason: 'empty' };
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
  // A reminder belongs to the talk if the user has answered it.
  const isSaid = (message: ChatMessage, at: number, all: readonly ChatMessage[]) =>
    (isSpoken(message) || (isReminder(message) && all[at + 1]?.role === 'user')) && !isAgentResult(message);
  const history = await requireHistory(conversation, (messages) => messages.filter(isSaid).length >= count + BEFORE);
  const summarisedTo = history.findLast(({ role }) => role === 'user')?.id;
  // What is noted down without it would replace today's entry.
  await readMemoryFirst();
  const portions = portionsOf(conversation, history, isSaid, count);
  if (portions.length === 0) return { ok: false, reason: 'empty' };

  console.log(`[记忆] 开始总结对话${quoteTalk(conversation.title || '未命名')}...`);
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
  return { ok: true, noted: joinLists(noted), isChanged };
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
  const known = state.memoryCore;
  const answer = await extractFromAccepted(portion, writer, model);
  if (!answer) return { ok: false, reason: 'parse-fail' };
  const withoutForgottenIn = (summary: Summary) => withoutAll(forgottenFinder(dialogue, known), summary);
  const noted = withoutForgottenIn(answer);
  const source = sourceOf(conversation, dialogue, writer);
  const fresh = { ...noted, diary: untoldRows(noted.diary ?? [], state.memoryCore.diary, source) };

  const shown = shownMemory(conversation.id, fresh);
  const bringsNothing = summaryIsEmpty(fresh);
  // The lists may still hold what is no longer true. Of the diary, only days change of which there is something new.
  const canTidy = !memoryCoreIsEmpty(bringsNothing ? { ...shown, diary: [] } : shown);
  // What is old brings nothing up to date.
  const tidied =
    canTidy && (bringsNothing || !isOutdated) ? await consolidate(shown, fresh, writer.persona, model) : null;
  if (bringsNothing && canTidy && !tidied) return { ok: false, reason: 'parse-fail' };
  const { added, gone } = saveMemoryCoreFromSummary({
    source: findConversation(conversation.id) && source,
    // The user may have wanted more forgotten meanwhile.
    fresh: withoutForgottenIn(fresh),
    shown,
    tidied: tidied && withoutForgottenIn(tidied),
    isOutdated,
  });
  const isChanged = !memoryCoreIsEmpty(added) || !memoryCoreIsEmpty(gone);
  return { ok: true, noted: bringsNothing ? emptyMemoryCore() : added, isChanged };
}

/** A summary without what `find` finds. */
function withoutAll(find: (text: string) => string[], summary: Summary): Summary {
  const lists = MEMORY_KINDS.flatMap((kind) => {
    const rows: readonly Memory[] | undefined = summary[kind];
    return rows ? [[kind, rows.flatMap((row) => withoutForgotten(row, find) ?? [])]] : [];
  });
  return { ...summary, ...Object.fromEntries(lists) };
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

/** The days on which something was said, each with the time of its last message. */
function saidDays(dialogue: readonly ChatMessage[]): Map<string, number> {
  // The clock may have been wrong: a diary of next year would be the newest one until then.
  const hasBeen = (time: number) => time > 0 && time < Date.now() + DAY_MS;
  const times = dialogue.map(timeOfMessage).filter(hasBeen);
  return new Map(times.sort((one, other) => one - other).map((time) => [fullDate(new Date(time)), time]));
}
