const QUESTION_MARK = /[？?]|吗/;
/** 要不要, 行不行 and the like ask also without a question mark. */
const CHOICE = /([\u4e00-\u9fff])[不没]\1/;
/** In front of a choice: she finds it out by herself, as in 我看看能不能打开. */
const FINDS_OUT = /(?<![你您])[看试查认]/;
/** The persona leaves it to the user, or needs something of them first: 你来定, 请先登录. */
const WAITS =
  /告诉我|[跟和对]我说|说一声|[等问][你您]|(?<![帮给替为])[你您](?:来|自己|再)?(?:定|决定|选|挑|确认)(?!好?的)|(?<![邀申])请(?!稍|等|放心)/;
/** Whoever goes on after such a question has asked themselves. */
const WONDERS = /^[^你您要]*(?:怎么(?:会|又|还|是|回事|.{0,3}[不没])|为什么|难道|是不是|会不会|咦|奇怪)[^你您要]*$/;

function asks(sentence: string): boolean {
  const choice = sentence.search(CHOICE);
  return QUESTION_MARK.test(sentence) || (choice >= 0 && !FINDS_OUT.test(sentence.slice(0, choice)));
}

/**
 * Whether the persona's words wait for an answer of the user, wherever in them that stands. In doubt they do: a
 * needless pause costs the user a word, but a decision in their place may cost their files.
 */
export function asksUser(words: string): boolean {
  const text = words.replace(/https?:\/\/\S+/g, '').trim();
  const sentences = text.split(/(?<=[。！!？?…\n])/);
  return sentences.some(
    (sentence, place) =>
      WAITS.test(sentence) || (asks(sentence) && (place === sentences.length - 1 || !WONDERS.test(sentence.trim()))),
  );
}
