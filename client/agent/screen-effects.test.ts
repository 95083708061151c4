/*
 * Feeds series of made-up looks to a fresh ScreenEffects, with a touch before each, and compares
 * the count of vain touches at the end. The looks come from picture, which changes chosen cells of
 * an even screen, or from inWords, which has text only.
 */
import { expect, test } from 'vitest';
import { type Look, ScreenEffects } from './screen-effects.ts';

/** A screen of 20 × 20 cells in which some have another colour. */
const picture = (changed: readonly number[], by = 50, words = ''): Look => {
  // 400 cells of four bytes each, so a change of up to 8 cells (1/50) still counts as small.
  const colours = new Uint8ClampedArray(1600).fill(100);
  // Only red changes. A cell counts as changed when it differs by more than 4, so with 3 the
  // picture stays the same.
  for (const cell of changed) colours[cell * 4] = 100 + by;
  return { words, colours };
};
const inWords = (words: string): Look => ({ words, colours: new Uint8ClampedArray() });
const cells = (from: number, count: number) => Array.from({ length: count }, (_, at) => from + at);
const looks = (count: number, look: (at: number) => Look) => cells(0, count).map(look);

// The first look is new in any case, so six looks give 5 at most. The blinking cursor gives 3 of
// 5: its second look is a small change that marks cell 7 as restless, and the three looks after it
// count as known.
test.each<[string, looks: Look[], vain: number]>([
  ['a page that doesn’t react', looks(6, (at) => picture([at], 3)), 5],
  ['a blinking cursor', looks(5, (at) => picture(at % 2 ? [7] : [])), 3],
  ['a countdown on a page that doesn’t react', looks(7, (at) => picture([7], at * 10)), 5],
  ['a clock that goes on from time to time', looks(9, (at) => picture([7], Math.floor(at / 4) * 10)), 6],
  ['a number that she counts up', looks(7, (at) => picture([7], at * 10, `${at} 件`)), 0],
  ['boxes of which she misses every other', looks(12, (at) => picture(cells(0, Math.floor(at / 2)))), 1],
  ['a text that she writes', looks(7, (at) => picture(cells(0, at))), 0],
  ['a game with large moves', looks(9, (at) => picture(cells(at * 40, 40))), 0],
  ['a game with small moves', looks(40, (at) => picture([(at * 7) % 400, (at * 31 + 5) % 400])), 0],
  ['two pages between which she goes to and fro', looks(9, (at) => picture(at % 2 ? cells(0, 400) : [])), 5],
  ['a long list, down to its end and up again', looks(13, (at) => inWords('甲乙丙丁戊己庚'[6 - Math.abs(6 - at)]!)), 0],
  ['the same words', looks(3, () => inWords('登录')), 2],
  ['the same words at another time', looks(8, (at) => inWords(`10:0${Math.floor(at / 4)} 登录`)), 5],
  ['other words in the end', ['登录', '登录', '欢迎'].map(inWords), 0],
  ['a page that she has seen once and then only reads', [picture([]), ...looks(5, () => inWords(''))], 5],
  ['new pages that she only reads', [...looks(3, () => picture([])), ...['欢迎', '订单'].map(inWords)], 0],
  ['the words of a game', [picture([]), inWords('返回'), picture([1]), inWords('返回'), picture([2])], 0],
])('touches without effect: %s', (_, seen, vain) => {
  const screen = new ScreenEffects();
  for (const look of seen) {
    screen.noteTouch();
    screen.noteLook(look);
  }
  expect(screen.vainTouches).toBe(vain);
  // Who only looks is waiting for something.
  screen.noteLook(seen.at(-1)!);
  // The look before has used up the touch, so seeing the same again adds nothing.
  expect(screen.vainTouches).toBe(vain);
});
