/** The words of a message that tell what it is about. */
import { MEMORY_RECALL_STOP_TERMS } from './memory.ts';

/**
 * Words that stand in all kinds of messages, beside the stop terms, and tell nothing of their subject: an estimate that
 * did well in `bench/remembering.ts`.
 */
const SMALL_TALK: ReadonlySet<string> = new Set([
  ...'的了吗呢吧啊呀嘛哦么们我你您他她它是这那也都就很不在有和说会要想去来到着过给把被让对好又再才还没',
  ...(
    '昨天 明天 后天 昨晚 今晚 晚上 早上 上午 中午 下午 刚刚 刚才 最近 以前 以后 后来 之前 之后 上次 下次 这次 那次 ' +
    '一次 每次 每天 有时 总是 一直 一起 一样 一点 一些 一个 一会 一句 两个 几个 有点 有些 有人 别人 大家 人家 咱们 ' +
    '这样 那样 这么 那么 这里 那里 哪里 这些 那些 哪个 哪些 多少 多久 多大 几点 特别 非常 比较 其实 居然 竟然 突然 ' +
    '终于 好像 似乎 感觉 认为 以为 希望 需要 能够 不能 不会 不要 不想 不了 不过 只是 只有 只要 就是 都是 也是 而且 ' +
    '或者 虽然 不然 的话 得很 小时 愿意 出来 起来 下来 上来 回来 过来 出去 进去 过去 开始 东西 事情 问题 意思 记得 记住 忘记 ' +
    '忘了 告诉 说话 喜欢 好的 好吧 谢谢 早安 晚安 哈哈 是否 怎样 如何 干嘛 天气'
  ).split(' '),
]);

/** Whether a word tells of its message's subject. */
export const isTelling = (term: string) => !MEMORY_RECALL_STOP_TERMS.has(term) && !SMALL_TALK.has(term);

export const latinIn = (text: string): readonly string[] => text.match(/[a-z0-9]{2,}/g) ?? [];

export const isLatin = (term: string) => /^[ -~]/.test(term);

/** 我爸, 老爸, 我爸爸, 陪爸 and 爸妈; but not 姑妈, 我姑娘 or 我奶茶. */
const RELATIVE =
  /(?:[我你他她咱俺老]|(?<![大干后继姑姨舅婶伯奶宝辣爸妈])(?=[爸妈](?!的)))(?:爸妈|([爸妈哥姐弟妹爷奶姥叔舅姑姨])\1?(?!\1))(?![们子娘妹弟妈父夫媳茶油粉昔酪呀祖])/g;

/** A text as it is searched: in lower case, and with one word for each relative, however it names them. */
export const searchable = (text: string): string =>
  text
    .toLowerCase()
    .replace(/([父母])亲(?!节)/g, (_, parent) => (parent === '父' ? '爸爸' : '妈妈'))
    .replace(RELATIVE, (_, relative) => (relative ? relative + relative : '爸爸妈妈'));

/** The characters that stand for relatives in the searchable form, each with what it may have been. */
const WRITTEN: Readonly<Record<string, string>> = { 爸: '[爸父]', 妈: '[妈母]' };

/**
 * A pattern, for any letter case, that stands in every stored text whose `searchable` form has the word. Most texts lack
 * it, so they needn't be decoded.
 */
export function clueTo(word: string): string {
  const relative = /[爸妈哥姐弟妹爷奶姥叔舅姑姨]/.exec(word)?.[0];
  return relative ? (WRITTEN[relative] ?? relative) : (/[\p{L}\d]+/u.exec(word)?.[0] ?? '');
}

/**
 * The terms of a message: Latin words, and of Chinese ones each two neighbouring characters, so that 面试官 finds 面试.
 * Names are in no dictionary and come in single characters, so two of these in a row are a term, too.
 */
export function termsOf(message: string): string[] {
  const text = searchable(message);
  const words = new Set(latinIn(text));
  const names = new Set<string>();
  const characters = new Set<string>();
  let before = '';
  for (const { segment, isWordLike } of new Intl.Segmenter('zh', { granularity: 'word' }).segment(text)) {
    const isWord = isWordLike && !isLatin(segment) && isTelling(segment);
    const isSingle = isWord && segment.length === 1;
    if (isSingle) characters.add(segment);
    if (isSingle && before) names.add(before + segment);
    const pairs = isWord ? Array.from(segment.slice(1), (next, at) => segment[at]! + next) : [];
    for (const pair of pairs) if (isTelling(pair)) words.add(pair);
    before = isSingle ? segment : '';
  }
  // Single characters stand for too much, so they only count where there are no words.
  const terms = [...words, ...[...names].filter(isTelling)];
  return terms.length > 0 ? terms : [...characters];
}
