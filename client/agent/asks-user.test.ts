/*
 * Checks `asksUser` with two lists of the persona's words: those that must pause for the user, and
 * those after which she goes on.
 */
import { expect, test } from 'vitest';
import { asksUser } from './asks-user.ts';

test.each([
  '要删掉它吗？',
  '要删掉它吗？我等你说。',
  '找到三个旧文件。要删掉吗？我先看看别的。',
  '要不要删掉，你告诉我一声',
  '要不要删掉。',
  '留着还是删掉，你来定。',
  '页面打开了，请在这个窗口里登录。',
  '是不是这个文件夹，你确认一下。',
  '怎么打不开呢？',
  '磁盘满了，怎么办？我先停下来。',
  'Shall I delete it? I can wait.',
])('waits for the user: %s', (words) => expect(asksUser(words)).toBe(true));

// 怎么打不开呢？ waits when it comes last, but not here, where another sentence follows it.
test.each([
  '',
  '写好了，就在桌面上。',
  '怎么打不开呢？我换个办法。',
  '咦？是不是路径写错了？我再查一下。',
  '我看看能不能打开。',
  '我找找有没有能改它的应用。',
  '我这就按你说的写。',
  '我来帮你选个名字，请稍等。',
  '没事没事，我这就改。',
  '好，我来写请假条。',
  '好，我去把它请出去。',
  '网络请求失败了，我换个地址。',
  '打开 https://a.test/?q=茶 看看。',
])('goes on: %s', (words) => expect(asksUser(words)).toBe(false));
