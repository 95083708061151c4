/**
 * Finds memories that share words with a message. One pass over thousands of texts takes a few milliseconds, so there
 * is no index, which would have to be kept up and rescued. All limits and the list of small talk are estimates that did
 * well in `bench/remembering.ts`.
 */
import {
  MEMORY_KINDS,
  MEMORY_RECALL_STOP_TERMS,
  type MemoryCore,
  memoryCoreEntryId,
  type MemoryEntry,
  planText,
} from '../../common/memory.ts';
import type { MemoryItemHit } from '../../common/protocol/memory.ts';

/** The longest message that is searched for: a longer one is a pasted text, and doesn't ask for a memory. */
const MESSAGE_LIMIT = 1000;

/** The number of memories from which counts tell how rare a term is. */
const FEW_MEMORIES = 100;

/** How much a memory has to share with the message. Of many memories, more share something by chance. */
const leastScore = (memories: number) => Math.max(1.5, 0.45 * Math.log(memories));

/** Memories that share less than this part of what the best one does are about something else. */
const LEAST_OF_BEST = 0.5;

/** Words that stand in all kinds of messages, beside the stop terms, and tell nothing of their subject. */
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

interface Text {
  hit: MemoryItemHit;
  text: string;
  /** The Latin words and numbers of a text. */
  words: readonly string[];
}

/** Opens the search. `read` returns the same memory until it has changed. */
export function openSearch(read: () => MemoryCore) {
  let known: MemoryCore | undefined;
  let texts: readonly Text[] = [];

  /** The memories that share words with a message, the best first. */
  return function search(message: string, limit: number, kind = ''): MemoryItemHit[] {
    const core = read();
    if (core !== known) [known, texts] = [core, textsOf(core)];
    const end = message.trim().slice(-MESSAGE_LIMIT);
    const scores = new Map<Text, number>();
    for (const part of [end, ...questionAtTheEnd(end)])
      for (const [text, score] of scoresOf(termsOf(part), texts))
        scores.set(text, Math.max(score, scores.get(text) ?? 0));
    const hits = [...scores].filter(([{ hit }]) => !kind || hit.kind === kind).toSorted(([, a], [, b]) => b - a);
    const least = (hits[0]?.[1] ?? 0) * LEAST_OF_BEST;
    return hits
      .filter(([, score]) => score >= least)
      .slice(0, limit)
      .map(([{ hit }]) => hit);
  };
}

/** The question with which a message ends: after a long story, the story's words would drown it. */
const questionAtTheEnd = (message: string) => message.match(/(?<=[。！？!?\n])[^。！？!?\n]+[？?]$/) ?? [];

function textsOf(core: MemoryCore): Text[] {
  const textOf = (entry: MemoryEntry) => {
    if (typeof entry === 'string') return { content: entry };
    if (!('essences' in entry)) return { content: planText(entry) };
    return { content: entry.content, scopeId: entry.conversationId ?? '', more: entry.essences.join(' ') };
  };
  return MEMORY_KINDS.flatMap((kind) =>
    core[kind].map((entry: MemoryEntry) => {
      const { content, scopeId = '', more = '' } = textOf(entry);
      const text = `${content} ${more}`.toLowerCase();
      return { hit: { id: memoryCoreEntryId(kind, entry), kind, content, scopeId }, text, words: latinIn(text) };
    }),
  );
}

const latinIn = (text: string): readonly string[] => text.match(/[a-z0-9]{2,}/g) ?? [];

const isLatin = (term: string) => /^[ -~]/.test(term);

/**
 * The terms of a message: Latin words, and of Chinese ones each two neighbouring characters, so that 面试官 finds 面试.
 * Names are in no dictionary and come in single characters, so two of these in a row are a term, too.
 */
function termsOf(message: string): string[] {
  const text = message.toLowerCase();
  const words = new Set(latinIn(text));
  const names = new Set<string>();
  const characters = new Set<string>();
  const isTelling = (term: string) => !MEMORY_RECALL_STOP_TERMS.has(term) && !SMALL_TALK.has(term);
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
  return words.size > 0 ? [...words, ...[...names].filter(isTelling)] : [...characters];
}

/**
 * How much each text has in common with the terms: the rarer a term, the more it tells. What any text would share with
 * so many terms by chance is taken off, and texts with nothing more than that are left out.
 */
function scoresOf(terms: readonly string[], texts: readonly Text[]): Map<Text, number> {
  const found = new Map<Text, ReadonlySet<string>>();
  const counts = new Map(terms.map((term) => [term, 0]));
  const findTerms = finderOf(counts);
  let length = 0;
  for (const each of texts) {
    const shared = findTerms(each);
    for (const term of shared) counts.set(term, counts.get(term)! + 1);
    if (shared.size > 0) found.set(each, shared);
    length += each.text.length / texts.length;
  }
  const chanceOf = (term: string) => (counts.get(term)! + 1) / (texts.length + FEW_MEMORIES);
  const weights = new Map(terms.map((term) => [term, -Math.log(chanceOf(term))]));
  // If there is only one term, any text that has it is found.
  const least = terms.length > 1 ? leastScore(texts.length) : 0;
  const byChance = sum(terms.map((term) => chanceOf(term) * weights.get(term)!));
  const scores = Array.from(found, ([each, shared]): [Text, number] => {
    const excess = Math.max(1, each.text.length / length);
    const common = sum([...shared].map((term) => weights.get(term)! - Math.log(excess)));
    return [each, common - byChance * excess - Math.log(terms.length)];
  });
  return new Map(scores.filter(([, score]) => score >= least));
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);

/**
 * Gives a function that finds these terms in a text, going through it once however many they are. Chinese ones are all
 * pairs, or all single characters.
 */
function finderOf(terms: ReadonlyMap<string, unknown>) {
  const begins = new Uint8Array(0x10000);
  for (const term of terms.keys()) if (!isLatin(term)) begins[term.charCodeAt(0)] = 1;
  const width = [...terms.keys()].some((term) => term.length === 1) ? 1 : 2;
  return ({ text, words }: Text): ReadonlySet<string> => {
    const found = new Set(words.filter((word) => terms.has(word)));
    for (let at = 0; at < text.length; at++) {
      if (begins[text.charCodeAt(at)] === 0) continue;
      const term = text.slice(at, at + width);
      if (terms.has(term)) found.add(term);
    }
    return found;
  };
}
