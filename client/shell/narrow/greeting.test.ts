/*
 * Sets the clock and the name, announces a changed profile, and reads the greeting and the
 * avatar's letter from the page.
 */
import { expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { startHomeGreeting } from './greeting.ts';

const texts = () =>
  ['#mobileHomeGreeting > :first-child', '#mobileHomeAvatar'].map((part) => document.querySelector(part)!.textContent);

vi.useFakeTimers({ toFake: ['Date'] });
startHomeGreeting();

// An hour that ends one greeting belongs to the next: 04:59 is still night, 05:00 is morning.
// Without a name, 旅人 steps in.
test.each([
  ['00:00', '', '夜深了，旅人', '旅'],
  ['04:59', '', '夜深了，旅人', '旅'],
  ['05:00', '阿离', '早上好，阿离', '阿'],
  ['11:00', '阿离', '中午好，阿离', '阿'],
  ['12:59', '阿离', '中午好，阿离', '阿'],
  ['17:59', '阿离', '下午好，阿离', '阿'],
  ['18:00', '阿离', '晚上好，阿离', '阿'],
])('at %s, "%s" is greeted with "%s"', (time, name, ...expected) => {
  vi.setSystemTime(`2026-03-05T${time}`);
  state.userProfile.name = name;
  changes.profile.call();
  expect(texts()).toEqual(expected);
});
