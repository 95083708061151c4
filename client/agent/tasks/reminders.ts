/** Reminds the user of what is due: once for all pages and devices, and if possible in the persona's own words. */
import { quoteTalk } from '../../../common/log-quotations.ts';
import type { TaskClaim, TaskClaimed } from '../../../common/protocol/agent.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { ScheduledTask } from '../../../common/tasks.ts';
import { port } from '../../base/port.ts';
import { clockTime, localDay } from '../../base/text.ts';
import { loadNeededHistory } from '../../chat/needed-history.ts';
import { withChatDeadline } from '../../chat/roleplay/ask-model.ts';
import { callAI } from '../../chat/roleplay/call-ai.ts';
import { stripReplyTags } from '../../chat/roleplay/reply-tags.ts';
import { speakUnasked } from '../../chat/turn/deliver.ts';
import { addConversation } from '../../conversation/lifecycle/conversations.ts';
import { HAS_EMBEDDED_SERVER } from '../../platform/edition.ts';
import { askServer } from '../../platform/server/ask.ts';
import { isClockWrong, serverTime } from '../../platform/server/clock.ts';
import { Store } from '../../platform/store/index.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { historyEnd, loadHistoryEnd, messagesHere } from '../../state/conversation-records.ts';
import { newestConversation, saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { view } from '../../state/view.ts';
import { carryOut } from '../loop.ts';
import {
  bringBackTasks,
  completeScheduledTask,
  formatDueTime,
  listScheduledTasks,
  scheduledTasksChanged,
} from './tasks.ts';

export interface Reminder {
  task: ScheduledTask;
  conversation: Conversation;
  text: string;
}

/** A reminder has been added to its conversation, by this page or another one. */
export const reminded = port<[Reminder]>('[任务] 提醒没能显示:');

/** How long the server may take to answer a claim. Other due tasks wait meanwhile. */
const CLAIM_TIMEOUT_MS = 10_000;
/**
 * How long the model may take to write a reminder. After that, the plain text must do, since a reminder should come on
 * time.
 */
const WRITING_LIMIT_MS = 60_000;
/** From when on a reminder says when it was due: what it is about may be over. */
const LATE_MS = 30 * 60_000;
/** Among how many of a conversation's last messages a new reminder is: several may come at once. */
const NEWEST = 10;

/** The id of a reminder's message. It is the same on each device, in case two of them write the reminder after all. */
export const messageIdOf = ({ id, nextAt }: ScheduledTask) => `${id}_${nextAt}`;

/**
 * Begins to tell of reminders. Only one page writes each of them, and perhaps not the one before the user's eyes, nor
 * into the conversation that is open there.
 */
export function followReminders() {
  let planned = listScheduledTasks();
  scheduledTasksChanged.add(() => {
    const before = planned;
    planned = listScheduledTasks();
    const left = new Set(planned.map(messageIdOf));
    // The reminder comes with the same change, but the conversations are read later than the tasks.
    queueMicrotask(() => before.filter((task) => !left.has(messageIdOf(task))).forEach(tellOfReminder));
  });
}

/** Tells of the reminder of a task that has ended. One that was cancelled has none. */
async function tellOfReminder(task: ScheduledTask) {
  // Of the conversation in which another page has just reminded the user, this one may have nothing yet.
  const place = newestConversation();
  if (place) await loadHistoryEnd(place, NEWEST);
  for (const conversation of state.conversations) {
    const message = historyEnd(conversation, NEWEST).find(({ id }) => id === messageIdOf(task));
    if (message) reminded.call({ task, conversation, text: message.text });
  }
}

/** Reminds the user of all due tasks, one after another: there may be many when the page starts. */
export async function checkScheduledTasks() {
  // The user or the system may have set the clock right, and no other request need have noticed.
  if (isClockWrong()) await askServer(ROUTES.serverInfo).catch(() => null);
  const now = serverTime();
  bringBackTasks(now);
  let canAsk = true;
  for (const task of listScheduledTasks().filter(({ nextAt }) => nextAt <= now)) {
    const claimedUntil = await claimTask(task);
    if (claimedUntil === 0) continue;
    const place = placeForReminder(task);
    const reply: string = canAsk ? await askForWords(task, place) : '';
    // A model that has just failed or been too slow would hold up the other reminders as well.
    canAsk = reply !== '';
    // While the computer slept, another device may have claimed the task.
    if (Date.now() < claimedUntil) remind(task, place, reply);
  }
}

/**
 * Claims a task for this page. Returns until when no other page may remind the user of it; 0 when this page may not.
 * Without an answer, the task waits for the next check.
 */
async function claimTask({ id, nextAt }: ScheduledTask): Promise<number> {
  // The phone app is a single page, and its server may be missing.
  if (HAS_EMBEDDED_SERVER) return Infinity;
  const now = Date.now();
  try {
    const { ok, holdsMs } = await askServer<TaskClaimed>(ROUTES.claimTask, {
      json: { page: Store.clientId(), id, nextAt } satisfies TaskClaim,
      signal: AbortSignal.timeout(CLAIM_TIMEOUT_MS),
    });
    return ok && holdsMs > 0 ? now + holdsMs : 0;
  } catch {
    return 0;
  }
}

/** Where the user has asked for it, else the open conversation, else the one that was used last. Null without any. */
function placeForReminder({ conversationId }: ScheduledTask): Conversation | null {
  const open = view.chat === 'conversation' ? getCurrentConversation() : null;
  return findConversation(conversationId ?? null) ?? open ?? newestConversation();
}

/** When a task was due, such as "今天 15:00" or "12/20 09:00", if its reminder comes late; else empty. */
export function missedTime({ nextAt }: ScheduledTask): string {
  const now = serverTime();
  if (now - nextAt <= LATE_MS) return '';
  const due = new Date(nextAt);
  return localDay(due) === localDay(new Date(now)) ? `今天 ${clockTime(due)}` : formatDueTime(nextAt);
}

/** The reminder in the persona's words; empty when the model can't be asked or gives no text in time. */
async function askForWords(task: ScheduledTask, conversation: Conversation | null): Promise<string> {
  const { content } = task;
  const missed = missedTime(task);
  const late =
    missed &&
    `（这本该在 ${missed} 说，那时应用没有开着，或者电脑睡着了。现在是 ${formatDueTime(serverTime())}。请说出原定是什么时候，以及现在晚了；这件事可能已经过去）`;
  const notice = `（定时提醒任务）请以你的角色身份，用一两句话自然提醒我这件事，不要提及"定时任务"或"提醒"：${content}${late}`;
  try {
    return await withChatDeadline(async (signal) => {
      // Right after the start, the page may lack messages that belong into the prompt.
      if (conversation) await loadNeededHistory(conversation);
      return callAI(notice, { conversation, request: content, signal });
    }, WRITING_LIMIT_MS);
  } catch (error) {
    console.warn(`[任务] ${quoteTalk(content)}没能由角色来说，改发原文:`, error);
    return '';
  }
}

/** The reminders that are still to be spoken. */
let voices = Promise.resolve();

/** Adds the reminder and ends the task in the same save, so that neither is ever stored without the other. */
function remind(task: ScheduledTask, place: Conversation | null, reply: string) {
  if (!completeScheduledTask(task)) return;
  const conversation = findConversation(place?.id ?? null) ?? placeForReminder(task) ?? addConversation();
  const missed = missedTime(task);
  const text = stripReplyTags(reply) || `${missed ? `${missed} 的提醒，现在才到` : '到时间了'}：${task.content}`;
  const now = new Date(serverTime());
  const message: ChatMessage = {
    id: messageIdOf(task),
    role: 'ai',
    text,
    timestamp: now.toLocaleTimeString(),
    remindedAt: now.getTime(),
  };
  messagesHere(conversation).push(message);
  conversation.updatedAt = now.toISOString();
  saveConversations();
  Store._flush();
  console.log(`[任务] 已提醒${quoteTalk(task.content)}`);
  if (reply) void carryOut({ conversationId: conversation.id, messageId: '' }, { taggedText: reply, toolCalls: [] });
  voices = voices.then(() => speakUnasked(message, conversation.id));
}
