/*
 * Turns words as a model may write them into steps and compares each with its plain form. The text
 * is first cut into the words of single steps, and these are then parsed one by one, so both
 * tables test the cutting and the reading together.
 */
import { expect, test } from 'vitest';
import { parsePhoneOperation, phoneStepsIn } from './grammar.ts';

/**
 * Words that are no step stay in the list as null. The trim drops the space that a step without
 * arguments would end in.
 */
const stepsIn = (text: string) =>
  phoneStepsIn(text).map((words) => {
    const step = parsePhoneOperation(words);
    return step && `${step.action} ${step.args}`.trim();
  });

test.each([
  ['点击 540 510', '手机点击 540 510'],
  ['手机点击(540,330)', '手机点击 540 330'],
  ['手机点击 [540，330]', '手机点击 540 330'],
  ['手机点击：x=540, y=330', '手机点击 540 330'],
  ['手机点击 {"x":540,"y":330}', '手机点击 540 330'],
  ['手机点击 #3 第 2 条 (540,330) id=row_2', '手机点击 540 330'],
  ['手机点击 控件 (540,330) 可输入', '手机点击 540 330'],
  ['手机点击 id=send', '手机按键 id:send'],
  // Nothing tells where these are.
  ['手机点击 4:30 的闹钟', '手机点击 4:30 的闹钟'],
  ['手机滑动 (540,1600) -> (540,800) 300ms', '手机滑动 540 1600 540 800 300'],
  ['手机等待 3', '手机等待 3000'],
  ['手机等待 1.5秒', '手机等待 1500'],
  ['手机等待 50ms', '手机等待 50'],
  ['手机等待 800', '手机等待 800'],
  ['「手机打开应用「微信」」', '手机打开 微信'],
  ['手机打开 应用商店', '手机打开 应用商店'],
  ['手机输入 (1,2)', '手机输入 (1,2)'],
  ['手机输入：「好」', '手机输入 「好」'],
  ['信息不对', null],
])('%s is understood as %s', (text, step) => {
  // The array of one also proves that the brackets, commas and spaces within a step don't split
  // it.
  expect(stepsIn(text)).toEqual([step]);
});

test.each([
  ['手机输入 你好\n手机按键 回车\n手机截图', ['手机输入 你好', '手机按键 回车', '手机截图']],
  ['点击 1 2\n等待 1\n手机点击(3,4)', ['手机点击 1 2', '手机等待 1000', '手机点击 3 4']],
  ['[操作:手机点击 1 2]\n[操作:手机截图]', ['手机点击 1 2', '手机截图']],
  ['手机输入 买：\n\n打开 灯\n手机壳 2 个\n手机点击 (1,2)', ['手机输入 买：\n\n打开 灯\n手机壳 2 个', '手机点击 1 2']],
  [
    '手机截图\n手机写文件 a.txt|做法：\n手机点击 1 2\n手机截图',
    ['手机截图', '手机写文件 a.txt|做法：\n手机点击 1 2\n手机截图'],
  ],
])('each step of %j is found, and a text keeps its lines', (text, steps) => {
  expect(stepsIn(text)).toEqual(steps);
});
