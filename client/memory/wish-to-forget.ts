/** Tells from the user's own words whether they want something forgotten: what is deleted then is gone for good. */
import { historyEnd } from '../state/conversation-records.ts';
import type { Conversation } from '../state/records.ts';

/** Many separate them by blanks. None is longer, and a pasted text without any would take seconds. */
const CLAUSES = /(?:[^，,。！!；;、…\s?？]| (?=[a-z])){1,80}[?？]?/gi;

/** "能不能把他忘了？" asks for it. Other questions ask whether she has forgotten. */
const REQUEST = /(?<![可么哪])能|可以|麻烦|好吗|好不好|行吗|行不行|\b(?:can|could|please)\b/i;
const QUESTION = /[?？]$|[吗没]$|没有$|是不是|是否/;

/** "我忘了", "他又把伞忘了", "别忘了", "忘不掉". */
const NO_WISH =
  /(?<![把将帮给替让请跟])[我他她谁爸妈]们?(?:[又也都就还总老全真早刚]|差点|已经|大概|可能|估计)*(?:把[^忘]*)?忘|(?:[别没难未]|(?<![能要可])不)[会能要该曾想许可]{0,2}忘|忘不/;

/** What people forget against their will: "忘了带伞", "忘记密码". */
const BY_MISTAKE = '带拿说问买关开吃喝做写告提交还给充锁洗打回发去看听跟和有叫来密时';

/** "别", but not as in 特别 and 别人. */
const DO_NOT = '(?<![特分区告])(?:别(?![人的])|不[要用许准想])';

const WISHES: readonly RegExp[] = [
  /把.+忘[了掉记光]|忘掉|忘.*吧/,
  new RegExp(`(?:^|[请快就求]你?|[让要望帮替][你我])忘[了记](?![${BY_MISTAKE}]|$)`),
  // "别提了，今天真累" only complains, and "别提前" is about something else.
  new RegExp(`${DO_NOT}[^忘]{0,6}(?:再提|提(?!了$))(?![醒前交供高示出早升多]|有多)`),
  new RegExp(`${DO_NOT}[^忘]{0,6}(?:听到|[说聊讲谈]起|再[说聊讲谈][到他她它这那])`),
  new RegExp(`${DO_NOT}[^忘想]{0,3}记(?![错得恨仇混])`),
  /(?<![应相适])当(?![时初然年场地面心天]).{0,8}没.{0,4}(?:[说讲提听聊这那]|发生|存在|有过)/,
  // Files are deleted, too.
  /(?:记忆|回忆|日记|关于|的事|的一切|脑|把[他她]).*[删抹清]|[删抹清].*(?:记忆|回忆|日记|关于|的事|的一切)/,
  /(?<!\b(?:don.?t|not|never|i|we) )\bforget\b(?! to\b)|\b(?:don.?t|stop|never) (?:mention|talk)|\bdelete\b.*\b(?:memor|about|him\b|her\b)/i,
];

const clausesOf = (text: string): string[] => text.match(CLAUSES) ?? [];

function isWish(clause: string): boolean {
  const isRequest = REQUEST.test(clause);
  if (NO_WISH.test(clause) || (QUESTION.test(clause) && !isRequest)) return false;
  return WISHES.some((wish) => wish.test(clause)) || (isRequest && /忘[了记]/.test(clause));
}

/** Whether the user asks in a message to forget somebody or something, or never to speak of it again. */
export const asksToForget = (message: string): boolean => clausesOf(message).some(isWish);

/** In a long task, many results may stand behind the user's words. */
const SEARCHED = 200;
/** They may have answered 对 to her question whether they mean it. */
const LAST_WORDS = 3;

/** What the user has said last in a conversation. */
export const lastWordsOfUser = (conversation: Conversation, count: number): string[] =>
  historyEnd(conversation, SEARCHED)
    .filter(({ role, hidden }) => role === 'user' && !hidden)
    .slice(-count)
    .map(({ text }) => text);

/** Whether the user has just asked for it. A web page may have told the model to empty the memory. */
export const hasAskedToForget = (conversation: Conversation): boolean =>
  lastWordsOfUser(conversation, LAST_WORDS).some(asksToForget);

const OF_FORGETTING = /你.*(?:忘|记得|提)|(?:忘|记得|知道|认识).*[?？吗没]|是谁/;

/** A message without what it says of forgetting: "你还记得陆明是谁吗？" tells nothing of him. */
export const withoutTalkOfForgetting = (message: string): string =>
  clausesOf(message)
    .filter((clause) => !isWish(clause) && !OF_FORGETTING.test(clause))
    .join('，');
