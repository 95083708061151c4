/*
 * Pins down how freely a memory may be reworded and still be matched to its source, and when a
 * text counts as contradicting another.
 */
import { expect, test } from 'vitest';
import { denies, sourceAmong } from './wording.ts';

/**
 * Every case searches the whole list, so a new entry can win a match from another.
 */
const KNOWN = [
  '用户对花生过敏',
  '用户的妹妹小雨对青霉素过敏',
  '用户的生日是6月1日',
  '用户养了一只橘猫，叫团子',
  '用户不吃香菜',
  '用户换了工作，现在是产品经理',
  '每周三上钢琴课',
  'The user works as a nurse',
];

// "6月7日" fails against "6月1日" because neither has all numbers of the other; "虾" fails since "过敏"
// is dropped before comparing.
test.each([
  ['用户有花生过敏，不能吃坚果', undefined],
  ['用户花生过敏', '用户对花生过敏'],
  ['小雨青霉素过敏', '用户的妹妹小雨对青霉素过敏'],
  ['用户对虾过敏', undefined],
  ['用户6月1日生日', '用户的生日是6月1日'],
  ['用户的生日是6月7日', undefined],
  ['用户家里有只叫团子的橘猫', '用户养了一只橘猫，叫团子'],
  ['用户养了一条狗', undefined],
  ['用户爱吃香菜', undefined],
  ['用户的新工作是产品经理', '用户换了工作，现在是产品经理'],
  ['用户在每周三学钢琴', '每周三上钢琴课'],
  ['每周五上钢琴课', undefined],
  ['User works as nurse', 'The user works as a nurse'],
  ['User has three sons', undefined],
])('%s: other words for %s', (text, source) => expect(sourceAmong(KNOWN)(text)).toBe(source));

// Apart from negations and fillers a clause must match exactly, so "开始" prevents a denial.
test.each([
  ['用户不再住在上海', '用户住在上海', true],
  ['用户不是对花生过敏，是对虾过敏', '用户对花生过敏', true],
  ['每周日通话的约定取消了', '每周日通话', true],
  ['用户开始吃香菜了', '用户不吃香菜', false],
  ['用户现在吃香菜', '用户不吃香菜', true],
  ['用户的妹妹不对花生过敏', '用户对花生过敏', false],
  ['用户对虾过敏，不对花生过敏', '用户对花生过敏', true],
  ['用户对虾过敏而不是对花生过敏', '用户对花生过敏', true],
  ['用户妹妹对虾过敏，不对花生过敏', '用户对花生过敏', false],
  ['小雨对花生过敏，对虾不过敏', '用户对虾过敏', false],
  ['用户不喜欢辣的火锅', '用户喜欢火锅', false],
  ['用户对花生过敏', '用户对花生过敏', false],
])('%s: denies %s: %s', (text, other, expected) => expect(denies(text, other)).toBe(expected));
