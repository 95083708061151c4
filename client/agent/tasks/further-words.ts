/** What the words behind a reminder's time say about it: they may change it, end it, or name another one. */
import { NUMBER } from '../../base/chinese-numbers.ts';
import { PERIOD } from './clock.ts';

export const WEEK = '(?:周|星期|礼拜)';
export const WEEKDAYS = '一二三四五六日';

/** Makes full-width characters plain ones. The length stays the same, so that both texts can be cut at the same places. */
export const inHalfWidth = (text: string): string =>
  text.replace(/[\uff01-\uff5e]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));

/** Words right behind a time that change it: 9点前, 三点过五分, 每天三次, 2026-12-28T09:00Z. */
export const CHANGES = new RegExp(
  `^(?:[之以]?[前后](?![往台院])|\\s?(?:[之以]?[前后]\\s|左右)|[过差]${NUMBER}|[+-]\\d|z\\b|\\s*${NUMBER}次|\\s*[和及、到至]\\s*${PERIOD})`,
  'i',
);
/** A day of the month, but not the number in 2号会议室 or the length in 3日游. */
const DAY_OF_MONTH = `${NUMBER}\\s?[日号](?=$|[\\s\\p{P}]|${[
  PERIOD,
  '提醒|叫我|开会|交[房水电作报]|还[款钱书]|去|买|吃|写|打[卡电扫]|取[快药钱]|寄|看[病牙电]|见面|聚[餐会]',
  '体检|复[查诊习盘]|面试|考试|比赛|演出|出[发差门]|搬家|生日|婚礼|年会|家长会|截止',
].join('|')})`;

const CLOCK_WORDS = `\\d:\\d\\d|(?!一点(?!钟|半))${NUMBER}\\s*点`;
/** Words that end a repeated task, or limit it to some of its days, as in 每天 08:00 喝水，直到周五. */
export const LIMITS = new RegExp(
  [
    '直到|为止|截[止至]|除外|除了|从.{1,8}(?:开始|起)',
    `(?:${WEEK}[六日天末]|假[日期])(?:不|除|休息)`,
    `(?:连续|持续|坚持|重复|共)\\s*${NUMBER}个?(?:[天日晚周月年次遍回]|星期|礼拜)`,
    '(?:后天|[日号月]|下个?(?:周|星期|礼拜).?)(?:开始|起(?![床来]))',
    `[到至]\\s*(?:[这本下]个?)?(?:${WEEK}[${WEEKDAYS}天末]|[今明后]天|[月年]底|${NUMBER}月|${DAY_OF_MONTH})`,
  ].join('|'),
  'u',
);
/** The same for a task that comes several times a day. Any time of day may be its end, as in 每小时 喝水到22:00. */
export const LIMITS_OF_DAY = new RegExp(
  `${LIMITS.source}|${CLOCK_WORDS}|[到至].{0,6}(?:${PERIOD}|睡|[上下][班课])`,
  'u',
);

/** Whether a refused task was to be repeated, but not for ever. */
export function isLimited(task: string): boolean {
  const text = inHalfWidth(task);
  const isHourly = /每[^\s天日周月年早晚]{0,5}(?:分钟?|小时|刻钟|钟头)/.test(text);
  return isHourly ? LIMITS_OF_DAY.test(text) : /每|天天|工作日/.test(text) && LIMITS.test(text);
}

/** Times of day further on in the text. Where the beginning names none, such a task is refused, as in 明天 开会 14:00. */
export const NAMES_CLOCK = new RegExp(
  [
    CLOCK_WORDS,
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
