/** What the words behind a reminder's time say about it: they may change it, end it, or name another one. */
import { WEEK, WEEKDAYS } from '../../base/calendar.ts';
import { NUMBER, numberOf } from '../../base/chinese-numbers.ts';
import { DAY_MS } from '../../base/text.ts';
import { PERIOD } from './clock.ts';

/** Makes full-width characters plain ones. The length stays the same, so that both texts can be cut at the same places. */
export const inHalfWidth = (text: string): string =>
  text.replace(/[\uff01-\uff5e]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));

/** Words right behind a time that change it: 9点前, 三点过五分, 每天三次, 2026-12-28T09:00Z. */
export const CHANGES = new RegExp(
  `^(?:[之以]?[前后](?![往台院])|\\s?(?:[之以]?[前后]\\s|左右)|[过差]${NUMBER}|[+-]\\d|z\\b|\\s*${NUMBER}次|\\s*[和及、到至]\\s*${PERIOD})`,
  'i',
);
/** What a number names: 2号会议室 and 3日游 are no days of the month. */
export const NAMED_BY_NUMBER = '[线楼门桌厅院店馆窗游]|会议室|教[室学]|包[间厢]|登机|[出入]口|电池';
const DAY_OF_MONTH = `${NUMBER}\\s?[日号](?!${NAMED_BY_NUMBER})`;

const CLOCK_WORDS = `\\d:\\d\\d|(?!一点(?!钟|半))${NUMBER}\\s*点`;
const SOME_DAYS = `(?:[这本下]个?)?(?:${WEEK}[${WEEKDAYS}天末]|[周双]休日|工作日(?![报志程])|节?假[日期]|[月年]底)`;
/** Words that end a repeated task, or limit it to some of its days, as in 每天 08:00 喝水，直到周五. */
const LIMITS = [
  '直到|为止|截[止至]|除外|除[了非]|就[停够]|不用(?=$|[\\s\\p{P}叫响提了])|这几天|期间|从.{1,8}(?:开始|起)',
  `[共分]\\s?${NUMBER}|(?:[只仅限除]|跳过)[在有了]?${SOME_DAYS}|${SOME_DAYS}(?:[前内里]|.?(?:[不别除停]|休息|结束))`,
  // Days as a clause of their own, as in 每天 07:00 起床，周一到周五.
  `(?:^|[\\s\\p{P}])[就只仅限]*(?:(?:${SOME_DAYS}[到至、-]?)+|[这本下]个?(?:${WEEK}|月)内?)(?=$|[\\s\\p{P}])`,
  `(?:后天|[日号月]|下个?${WEEK}.?)(?:开始|起(?![床来]))`,
  `[到至]\\s*(?:${SOME_DAYS}|[今明后]天|${NUMBER}月|${DAY_OF_MONTH})`,
].join('|');
const LIMITS_OF_DAYS = new RegExp(LIMITS, 'u');
/** The same for a task that comes several times a day. Any day or part of it may limit that, as in 每小时 喝水，晚上不用. */
const LIMITS_OF_HOURS = new RegExp(
  `${LIMITS}|${CLOCK_WORDS}|${SOME_DAYS}|今[天晚]|[早晚]上|[上中下]午|夜|白天|睡|[上下][班课]|[到至].{0,6}${PERIOD}`,
  'u',
);

/** Units of time in milliseconds. */
export const UNITS: Readonly<Record<string, number>> = {
  分钟: 60_000,
  分: 60_000,
  刻钟: 15 * 60_000,
  小时: 60 * 60_000,
  钟头: 60 * 60_000,
  天: DAY_MS,
  周: 7 * DAY_MS,
  星期: 7 * DAY_MS,
  礼拜: 7 * DAY_MS,
};
/** Units that tell only how long a task goes on. */
const LONG_UNITS: typeof UNITS = { ...UNITS, 日: DAY_MS, 晚: DAY_MS, 个月: 30 * DAY_MS, 年: 365 * DAY_MS };
const LENGTH = new RegExp(
  `(?<![每隔第月\\d]\\s?)(${NUMBER}|半)(?:个?(${Object.keys(LONG_UNITS).join('|')})(?!级)|[次遍轮])`,
  'gu',
);

/**
 * Whether words about a repeated task end it, or limit it to some of its times. A length of time does so when it is longer
 * than the task's period: 每天 吃药，吃七天, but not 每周日 回顾一周. So does any number of times but one.
 */
export function areLimiting(words: string, intervalMs: number): boolean {
  const isLong = ([, count, unit]: RegExpExecArray) => {
    const number = count === '半' ? 0.5 : numberOf(count!);
    return unit ? number * LONG_UNITS[unit]! > intervalMs : number > 1;
  };
  return (
    (intervalMs < DAY_MS ? LIMITS_OF_HOURS : LIMITS_OF_DAYS).test(words) || [...words.matchAll(LENGTH)].some(isLong)
  );
}

/** Whether a refused task was to be repeated, but not for ever. */
export function isLimited(task: string): boolean {
  const text = inHalfWidth(task);
  // The first word says how often, as in 工作日 8点 起床.
  const further = text.replace(/^(?:每\S+|工作日)(?=\s)/, '');
  const isHourly = /每[^天日周月年早晚]{0,6}(?:分钟?|小时|刻钟|钟头)/.test(text);
  return /每|天天|工作日/.test(text) && areLimiting(further, isHourly ? 0 : DAY_MS);
}

/** Times of day further on in the text. Where the beginning names none, such a task is refused, as in 明天 开会 14:00. */
export const NAMES_CLOCK = new RegExp(
  [
    CLOCK_WORDS,
    // 明天1430 开会, but not 明天 2000米跑步.
    '^\\s*(?:[01]?\\d|2[0-3])\\.?[0-5]\\d(?![\\d米字元块个])',
    '\\d\\s*[ap]m\\b',
    `${NUMBER}个?半?(?:分钟|小时)[之以]?后`,
    '^[早晚]|早晚|一大?早|时候|此时|同一时间|凌晨|清晨|早晨|早上|上午|中午|下午|傍晚|晚上|[今明]晚|夜里|半夜|午夜',
    '[饭餐睡班课学]之?[前后]|现在|马上|立刻|一会|待会|等会|稍后|晚点',
  ].join('|'),
  'i',
);
export const NAMES_DAY = new RegExp(
  [
    '[今明][天日晚早]|后天|每|工作日(?![报志程])|月底|\\d[/-]\\d',
    `${WEEK}[${WEEKDAYS}天末]`,
    `${NUMBER}月${NUMBER}`,
    DAY_OF_MONTH,
    `${NUMBER}个?(?:天|${WEEK}|月|年)[之以]?后`,
  ].join('|'),
  'u',
);
