/** Why a document isn't read, and what the user can do. */
import { Refused } from '../../../http.ts';

/**
 * Gives a function, not an error, so that each `throw locked()` makes a new `Refused` with its own
 * stack. The advice speaks to the assistant, which passes it on to the user.
 */
const refusal = (code: string, message: string, advice: string) => () => new Refused(415, code, message, { advice });

export const locked = refusal(
  'LOCKED',
  '这个文件加了密码，读不了。',
  '请用户用密码打开它，另存一份不带密码的，再告诉你。',
);

export const withoutText = refusal(
  'WITHOUT_TEXT',
  '这个文件里没有文字，可能只有图片，例如扫描件。',
  '请用户把要看的那一页截成图，发到聊天里，你就能看到。',
);

export const damaged = refusal(
  'DAMAGED',
  '这个文件打不开：它可能没有下载完，或者损坏了。',
  '请用户打开它看一看；打得开的话，就另存一份，再告诉你。',
);

export const tooLarge = refusal(
  'TOO_LARGE',
  '这个文件太大，读不了。',
  '请用户把要看的那几页另存成一个小的文件，再告诉你。',
);
