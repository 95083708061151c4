/** Replies of the persona to a run's results: what they ask for, and how they come into the conversation. */
import { inUsualBrackets } from '../chat/roleplay/reply-tags.ts';
import { live2dService, type ReplyActions } from '../chat/services.ts';
import { isMessageShown, type Reply } from '../chat/turn/deliver.ts';
import { settlePendingToolReply } from '../chat/turn/tool-replies.ts';
import { findConversation } from '../state/app-state.ts';
import { messagesHere } from '../state/conversation-records.ts';
import { saveConversations } from '../state/conversations.ts';
import { asksUser } from './asks-user.ts';
import type { OperationResult } from './operation.ts';
import { ONLY_QUOTED, withoutQuotations } from './quotations.ts';
import { type AgentRun, wishesOf } from './run.ts';
import { OstrelTags } from './tags.ts';
import { extractAndCreateTasks, formatDueTime, isArranged } from './tasks/tasks.ts';
import { taskTags } from './tasks/timing.ts';

export const actionsOf = ({ message, taggedText }: Reply): ReplyActions => ({
  taggedText,
  toolCalls: message.toolCalls ?? [],
});

/** Whether a reply asks for an operation. */
export const asksForMore = ({ taggedText, toolCalls }: ReplyActions): boolean =>
  toolCalls.length > 0 || OstrelTags.extractOperations(taggedText).length > 0;

export const isActing = (reply: Reply): boolean => asksForMore(actionsOf(reply));

/** What the user wants in their own words: tags between them may be somebody else's. */
export const ownRequestOf = (run: AgentRun): string => OstrelTags.strip(wishesOf(run));

/** Words of a user who wants to be reminded. */
const WANTS_REMINDER = /提醒|[叫喊催]我|闹钟|定时|忘|记得|到时候|到点|记一?下|记上|日程|待办|安排/;
/** Words of a user who only wants to know what a text says. */
const ASKS_ABOUT_IT = /[?？吗]|什么|意思|翻译|解释|总结|写[了着]|看看|[读念]一?[下给]/;

/** Whether the user waits for a reminder. Beside somebody's note of a task, they may ask for it in any words. */
function waitsForReminder(run: AgentRun): boolean {
  const words = ownRequestOf(run);
  const hasNote = taskTags(wishesOf(run)).length > 0;
  return WANTS_REMINDER.test(words) || (hasNote && words !== '' && !ASKS_ABOUT_IT.test(words));
}

/**
 * Creates the reminders that the persona promises. They are noted in the run, so that she doesn't promise them again.
 */
export function createTasks(run: AgentRun, taggedText: string) {
  // A run without a message began with a reminder. The persona would promise the same again each time it comes.
  if (!run.messageId) return;
  const ownWords = withoutQuotations(run, taggedText);
  const { created, failures } = extractAndCreateTasks(ownWords, run.conversationId);
  for (const { content, nextAt } of created)
    run.progress.record.push(`定时任务「${content}」：已安排，下次 ${formatDueTime(nextAt)}`);
  run.progress.brokenPromises.push(...failures.map((failure) => ({ ok: false, ...failure, foreign: false })));
  const own = taskTags(ownWords);
  const isLeftOut = taskTags(taggedText).some((task) => !own.includes(task) && !isArranged(task));
  if (isLeftOut && waitsForReminder(run)) run.progress.brokenPromises.push(ONLY_QUOTED);
}

/** The reminders that couldn't be arranged, each told only once. */
export const takeTaskFailures = ({ progress }: AgentRun): OperationResult[] => progress.brokenPromises.splice(0);

/**
 * Adds a reply to the conversation. The first reply with words replaces the one that was held back until its tools had
 * run. The user doesn't read the same words twice in a row.
 */
export function addReply(run: AgentRun, reply: Reply) {
  const { message, taggedText } = reply;
  const conversation = findConversation(run.conversationId);
  if (!conversation) return;
  createTasks(run, taggedText);
  if (!isActing(reply)) animatePersona(taggedText);
  const last = messagesHere(conversation).findLast(isMessageShown);
  if (last?.role === 'ai' && last.text === message.text) Object.assign(message, { text: '', hidden: true });
  // A held-back reply stays if it asked the user something, or answered what they have said in between.
  const isReplaced = !run.progress.hasAsked && run.messageId === run.taskId;
  if (!message.hidden) settlePendingToolReply(run.messageId, isReplaced);
  run.progress.hasAsked ||= asksUser(message.text);
  messagesHere(conversation).push(message);
  conversation.updatedAt = new Date().toISOString();
  saveConversations();
}

/** Lets the plug-in that displays the persona show her expression, her movements and the like. */
export function animatePersona(taggedText: string) {
  try {
    live2dService()?.drivePresentation?.(inUsualBrackets(taggedText));
  } catch (error) {
    console.warn('[Tags] 表现层驱动失败:', error);
  }
}
