/**
 * What the words behind a reminder's time say about it: they may change it, name another one, or end a repeated task. Such a
 * task is refused, since a wrong time is noticed too late.
 */
import { WEEK, WEEKDAYS } from '../../base/calendar.ts';
import { NUMBER } from '../../base/chinese-numbers.ts';
import { DAY_MS } from '../../base/text.ts';
import { PERIOD } from './clock.ts';
import { LENGTH, lengthOf } from './lengths.ts';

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

/** How these times limit a repeated task: as its end, its beginning, or what it leaves out. */
const limitsBy = (times: string) => ({
  end: new RegExp(anyOf(`[到至止]\\s?${times}[^的]{0,3}$`, `(?:[明后]天|${times}).?(?:开始|起|为止|截止)$`)),
  /** Only in a clause of its own, as in 起床，周末不用. What the first clause names is what the task is about. */
  clause: new RegExp(
    `^(?!下个?[周月]$)(?:仅|[仅只]?[在限有]|除了?|从|不用|不提醒)?节?${times}(?:[到至、]?${times})*(?:[前内]|期间|除外|.{0,2}(?:不用|不提醒|休息|停|别响))?$|^隔天$`,
  ),
});
const LIMITING_DATES = anyOf(DATES, '[这本下]个?[周月]');
const DAYS = limitsBy(LIMITING_DATES);
/** Times of day limit only what comes several times a day. */
const HOURS = limitsBy(anyOf(LIMITING_DATES, '#点 \\d\\d?:\\d\\d 晚上 夜里 睡觉 [上下]班'));

const SPAN = anyOf(LENGTH, '(?:#|半)\\s?个?[月年期]');
const LIMIT = anyOf(SPAN, '(?!一)#[次遍轮]');
/** These words limit a task right before a number. Elsewhere they say what it is about, as in 坚持吃药 or 共进晚餐. */
const LIMITED_SPAN = new RegExp(
  `(?:共|最多|连续|持续|坚持|(?:提醒|叫)我?(?=[\\s，,]?${LIMIT}(?!\\p{Script=Han})))[\\s，,]?(${LIMIT})`,
  'u',
);
const SPAN_CLAUSE = new RegExp(`^[^第]{0,3}?(${SPAN})(?:内|有效|为止|就停)?$`);

/** Whether a repeated task isn't to go on for ever, or not at all of its times. */
export function isLimited(task: string, intervalMs: number): boolean {
  const [subject = '', ...others] = task.split(/(?:(?!:)[\s\p{P}])+/u).filter(Boolean);
  const { end, clause } = intervalMs < DAY_MS ? HOURS : DAYS;
  // Shorter than the period, it is how long the user does it each time.
  const isLonger = ([, span]: RegExpExecArray) => (lengthOf(span!) || Infinity) > intervalMs;
  const spans = [LIMITED_SPAN.exec(task), ...others.map((each) => SPAN_CLAUSE.exec(each))];
  return (
    spans.some((span) => span && isLonger(span)) ||
    [subject, ...others].some((each) => end.test(each)) ||
    others.some((each) => clause.test(each))
  );
}
