/*
 * Runs whole browser tags through `parseBrowserTag` and compares the arguments, with null for tags
 * that must not be guessed at. The three helpers build the expected results.
 */
import { expect, test } from 'vitest';
import { parseBrowserTag } from './browser-tag.ts';

const goto = (url: string) => ({ action: 'goto', url });
const click = (ref: string) => ({ action: 'click', ref });
const type = (ref: string, text: string) => ({ action: 'type', ref, text });

// An address given with http or https is expected to the letter, even with a blank in it. One
// without a scheme comes back as `URL` writes it: `a.cn` gains a final slash, and a Chinese host
// turns into its `xn--` form.
test.each([
  ['浏览器', { action: 'snapshot' }],
  ['浏览器：', { action: 'snapshot' }],
  ['网页 当前页面', { action: 'snapshot' }],
  ['浏览器关掉', { action: 'close' }],
  ['浏览器 Enter', { action: 'press_enter' }],
  ['浏览器点击 3', click('3')],
  ['浏览器点一下[ 12 ]', click('12')],
  ['浏览器 CLICK 3', click('3')],
  ['浏览器点击第3个', null],
  ['浏览器输入 3|雾港', type('3', '雾港')],
  ['浏览器填写 [3] ｜ 第一行\n第二行 | 甲', type('3', '第一行\n第二行 | 甲')],
  ['浏览器输入 3｜', type('3', '')],
  ['浏览器输入 雾港', null],
  ['浏览器打开 https://a.cn/B?q=1 2', goto('https://a.cn/B?q=1 2')],
  ['打开网址: HTTP://a.cn', goto('HTTP://a.cn')],
  ['浏览器访问 a.cn', goto('https://a.cn/')],
  ['浏览器 a.cn:8080/x', goto('https://a.cn:8080/x')],
  ['网页打开 雾港.中国', goto('https://xn--j6wn48f.xn--fiqs8s/')],
  ['浏览器打开', null],
  ['浏览器打开 那个网站. 谢谢', null],
  ['浏览器打开 file:///etc/passwd', null],
  ['浏览器 javascript:alert(document.cookie)', null],
])('"%s" asks for %o', (tag, args) => {
  expect(parseBrowserTag(tag)).toEqual(args);
});
