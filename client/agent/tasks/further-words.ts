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
    '早 晚 午 夜 晨 睡 前 (?<!然)后 (?<![按准及])时',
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

/** What ends a repeated task or leaves out some of its times. 今天 and 明天 alone don't: 每天 21:00 准备明天的衣服. */
export const LIMITS = new RegExp(
  anyOf(
    DATES,
    '直到 为止 截止 截至 期间 就停 不用 除了 除外 除非 仅 只在 只限 隔天 这几天 这周$ 几天 百天',
    '[从到至]\\s?[今明后下] [到至]\\s?\\d+[/-]\\d [天周月]开始 [天周月]起',
    '(?!一)#[次遍轮期]',
  ),
);
