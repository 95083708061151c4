import { expect, test } from 'vitest';
import { type Look, ScreenEffects } from './screen-effects.ts';

/** A screen of 100 cells in which some have another colour. */
const picture = (changed: readonly number[], by = 50) =>
  Uint8ClampedArray.from({ length: 100 }, (_, cell) => (changed.includes(cell) ? 100 + by : 100));
const board = (move: number) => picture(Array.from({ length: 9 }, (_, at) => move * 9 + at));

test.each<[string, looks: Look[], vain: number]>([
  ['a page that doesn’t react', Array.from({ length: 6 }, (_, at) => picture([at], 3)), 5],
  ['a blinking cursor', [[], [7], [], [7], []].map((on) => picture(on)), 3],
  ['a clock beside a page that doesn’t react', [[], [], [7], [7], [7, 8], [7, 8]].map((on) => picture(on)), 3],
  ['a number that she counts up', [1, 2, 3, 4, 5, 6].map((count) => picture([7], count * 10)), 0],
  ['a game', Array.from({ length: 9 }, (_, move) => board(move)), 0],
  ['two pages between which she goes to and fro', [board(1), board(2), board(1), board(2), board(1)], 3],
  ['the same words', ['登录', '登录', '登录'], 2],
  ['a time in the same words', ['10:01 登录', '10:01 登录', '10:02 登录', '10:02 登录'], 2],
  ['other words', ['登录', '登录', '欢迎'], 0],
])('touches without effect: %s', (_, looks, vain) => {
  const screen = new ScreenEffects();
  for (const look of looks) {
    screen.noteTouch();
    screen.noteLook(look);
  }
  expect(screen.vainTouches).toBe(vain);
  // Who only looks is waiting for something.
  screen.noteLook(looks.at(-1)!);
  expect(screen.vainTouches).toBe(vain);
});
