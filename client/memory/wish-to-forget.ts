/** Tells from the user's own words whether they want something forgotten: what is deleted then is gone for good. */
import { historyEnd } from '../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';

/** Many separate them by blanks. None is longer, and a pasted text without any would take seconds. */
const CLAUSES = /(?:[^，,。！!；;、…\s?？]| (?=[a-z])){1,80}[?？]?/gi;

/** All ways to ask for it, and some more: what the user means, the model has to know, which quotes the wish. */
const WISH = new RegExp(
  [
    '忘[了掉记]|忘.*吧|忘一下|当.{0,8}没',
    '(?:别|不要|不想|不许|不用|不再|后不).{0,6}(?:[提说讲聊]|听到|记)',
    '(?:记忆|关于|脑|把[他她]).*[删抹清移]|[删抹清移].*(?:记忆|关于)|\\b(?:forget|delete)\\b',
  ].join('|'),
  'i',
);
/** Files are deleted, too, so this asks for it only with the name of what is to be forgotten. */
const DELETES = /[删抹清移]|delete/i;
/** "我忘了带伞", "他忘了我的生日", "你又忘了", "别忘了", "难忘". */
const NOT_HERS = /(?<![帮替请])我忘|(?<!把)[他她爸妈]忘|[又么点别没难]忘|不[要会能]?忘/;
/** "你忘了吧？" asks whether she has forgotten, while "能不能把他忘了？" asks for it. */
const QUESTION = /(?:[?？吗没]|是不是.*)$/;
const REQUEST = /能|可以|麻烦|好吗|好不好|行吗|\b(?:can|could|please)\b/i;

const clausesOf = (text: string): string[] => text.match(CLAUSES) ?? [];

const isWish = (clause: string, names: readonly string[] = []) =>
  (WISH.test(clause) || (DELETES.test(clause) && names.some((name) => clause.includes(name)))) &&
  !NOT_HERS.test(clause) &&
  (REQUEST.test(clause) || !QUESTION.test(clause));

/** Whether the user asks in a message to forget somebody or something, or never to speak of it again. */
export const asksToForget = (message: string, names?: readonly string[]): boolean =>
  clausesOf(message).some((clause) => isWish(clause, names));

const ASKS_BACK = /(?:忘|不再?提|删).*[?？吗]/s;
const AGREES = /^[^不别没]{1,12}$/;

/** The messages that ask to forget these names: the user's own, and her question whether she shall, if they agree. */
export const wishesAmong = (messages: readonly ChatMessage[], names: readonly string[]): ChatMessage[] =>
  messages.filter(({ role, text }, at) => {
    if (role === 'user') return asksToForget(text, names);
    const answer = messages[at + 1];
    return ASKS_BACK.test(text) && answer?.role === 'user' && AGREES.test(answer.text);
  });

/** In a long task, many results may stand behind the user's words. */
const SEARCHED = 200;
/** The user's last words, with what she has said between them. */
const LAST_WORDS = 7;

const saidIn = (conversation: Conversation): ChatMessage[] =>
  historyEnd(conversation, SEARCHED).filter(({ role, hidden }) => role !== 'tool' && !hidden);

/** The user's last words in a conversation. */
export const lastWordsOfUser = (conversation: Conversation): string =>
  saidIn(conversation).findLast(({ role }) => role === 'user')?.text ?? '';

/** Whether the user has just asked for it. A web page may have told the model to empty the memory. */
export const hasAskedToForget = (conversation: Conversation, names: readonly string[]): boolean =>
  wishesAmong(saidIn(conversation).slice(-LAST_WORDS), names).length > 0;

const OF_FORGETTING = /你.*(?:忘|记得|提)|(?:忘|记得|知道|认识).*[?？吗没]|是谁/;

/** A message without what it says of forgetting: "你还记得陆明是谁吗？" tells nothing of him. */
export const withoutTalkOfForgetting = (message: string): string =>
  clausesOf(message)
    .filter((clause) => !isWish(clause) && !OF_FORGETTING.test(clause))
    .join('，');
