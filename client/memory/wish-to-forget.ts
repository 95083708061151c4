/** Tells from the user's own words whether they want something forgotten: what is deleted then is gone for good. */
import { historyEnd } from '../state/conversation-records.ts';
import type { Conversation } from '../state/records.ts';

/** Many separate them by blanks. None is longer, and a pasted text without any would take seconds. */
const CLAUSES = /(?:[^，,。！!；;、…\s?？]| (?=[a-z])){1,80}[?？]?/gi;

/** All ways to ask for it, and some more: what the user means, the model has to know, which quotes the wish. */
const WISH = new RegExp(
  [
    '忘[了掉记]|忘.*吧|当.{0,8}没.{0,6}[说讲提]',
    '(?:别|不要|不想|不许).{0,6}(?:[提说讲聊]|听到|记)',
    '(?:记忆|关于|把[他她]).*[删抹清]|[删抹清].*(?:记忆|关于)|\\b(?:forget|delete)\\b',
  ].join('|'),
  'i',
);
/** "我忘了带伞", "别忘了", "难忘". */
const NOT_HERS = /(?<![帮替请])我忘|[别没难]忘|不[要会能]?忘/;
/** "你忘了吧？" asks whether she has forgotten, while "能不能把他忘了？" asks for it. */
const QUESTION = /(?:[?？吗没]|是不是.*)$/;
const REQUEST = /能|可以|麻烦|好吗|好不好|行吗|\b(?:can|could|please)\b/i;

const clausesOf = (text: string): string[] => text.match(CLAUSES) ?? [];

const isWish = (clause: string) =>
  WISH.test(clause) && !NOT_HERS.test(clause) && (REQUEST.test(clause) || !QUESTION.test(clause));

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
