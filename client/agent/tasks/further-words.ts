/**
 * What the words behind a reminder's time say about it: they may change it, name another one, or end a repeated task. Such a
 * task is refused. The lists are broad on purpose: the persona writes a refused task anew, but a wrong time is noticed too
 * late.
 */
import { WEEK, WEEKDAYS } from '../../base/calendar.ts';
import { NUMBER } from '../../base/chinese-numbers.ts';
import { PERIOD } from './clock.ts';

/** A pattern for any of these words. Blanks stand between them. `#` stands for a number. */
const anyOf = (...words: string[]) => `(?:${words.join(' ').replaceAll(' ', '|').replaceAll('#', `${NUMBER}\\s?`)})`;

/** Right behind a time, as in 9:00前, 9:00 之前, 3点差五分, 10:00Z, 每天三次 or 9:00和晚上. */
export const CHANGES = new RegExp(
  `^${anyOf(
    '[前后](?!往) 过 差 多 [+-]\\d z\\b',
    '\\s*[前后]\\s \\s*[之以][前后] \\s*左右 \\s*#次',
    `\\s*[和及、到至]\\s*${PERIOD}`,
  )}`,
  'i',
);

/** Times of day, also vague ones such as 睡前, 下班后 or 开会时. */
export const NAMES_CLOCK = new RegExp(
  anyOf(
    '[早晚午](?![餐饭]) 夜 晨 睡 (?<!提)前 (?<!然)后 (?<![按准及])时',
    '白天 下班 下了班 下课 现在 马上 立刻 待会 等会 等一会 我一会',
    // 一点 alone is a little.
    '\\d:\\d \\d\\s?[ap]m (?!一)#点 一点[钟半]',
    // 明天 1430 开会.
    '^\\s*\\d?\\d\\.?\\d\\d',
  ),
  'i',
);

/** What a number names: 2号会议室 and 3日游 are no days of the month. */
export const NAMED_BY_NUMBER = anyOf('会议室 教室 包间 登机口 出口 电池 线 楼 门 桌 馆 游');

const DATES = anyOf(
  `${WEEK}[${WEEKDAYS}天末] 工作日(?!报) 假日 假期 月底 年底`,
  `#个?[月年] 半个?[月年] #[日号](?!${NAMED_BY_NUMBER})`,
);
export const NAMES_DAY = new RegExp(anyOf(DATES, '[今明后][天日早晚] 每(?!次) [天周月]后 \\d[/-]\\d'));

const COUNT = '(?:#|半)\\s?个?(?:[天日晚周月年次遍轮期]|星期|礼拜|小时|分钟)';
const DAYS = `${DATES}(?:[到至、]?${DATES})*`;
/** What ends a repeated task, or leaves out some of its times, wherever it stands. */
const LIMITS = new RegExp(
  anyOf(
    `直到 为止 截止 截至 除外 除非 不提醒 不用提醒 就停$ 有效$ 个月$ (?:连续|持续|坚持|共).{0,3}[天日晚周月次遍轮期时钟]`,
    `[到至]\\s?(?:${DATES}|#点|\\d\\d?:\\d\\d|晚上|下班)[^的]{0,3}$`,
    `(?:[明后]天|下个?[周月].?|${DATES})(?:开始|起)$`,
  ),
);
/** The same in a clause of its own, as in 吃药，吃七天. What the first clause names is what the task is about. */
const LIMITING_CLAUSE = new RegExp(
  anyOf(
    `^(?!一?[天日次]|每|第).{0,3}${COUNT}(?:内|就.*)?$ ^[从到至]?.{0,2}${DAYS}(?:前|内)?$`,
    `^(?:仅(?!仅)|只[在限有]) ^(?:节?${DATES}|晚上|夜里|睡觉).{0,2}(?:不用|休息|停|别) ^除了?${DATES} 期间$ ^隔天 ^只.这`,
  ),
);
/** Only a task that comes several times a day ends after so long: 每周六 健身，练一个小时 doesn't. */
const SHORT = /(?:小时|分钟)$/;

/** Whether a repeated task isn't to go on for ever, or not at all of its times. */
export function isLimited(task: string, isHourly: boolean): boolean {
  const [subject = '', ...others] = task.split(/[\s\p{P}]+/u).filter(Boolean);
  const isLimiting = (clause: string) => LIMITING_CLAUSE.test(clause) && (isHourly || !SHORT.test(clause));
  return [subject, ...others].some((clause) => LIMITS.test(clause)) || others.some(isLimiting);
}
