const QUESTION_MARK = /[？?]|吗/;
/** Questions without a question mark, such as 要不要 and 行不行; 没事没事 is none. */
const CHOICE = /(?<![不没])([\u4e00-\u9fff])[不没]\1/;
/** Words before a question that the persona answers by herself, as in 我看看能不能打开. */
const FINDS_OUT = /(?<![你您])[看试查认找]/;
/** Words that leave a decision to the user, or ask them to do something first: 你来定, 请先登录. */
const WAITS =
  /告诉我|[跟和对]我说|说一声|[等问][你您]|(?<![帮给替为])[你您](?:来|自己|再)?(?:定|决定|选|挑|确认)(?!好?的)|(?<![邀申])请(?![稍等假客柬帖求出]|放心)/;
const WONDERING = /怎么(?:会|又|还|是|回事|.{0,3}[不没])|为什么|难道|是不是|会不会|咦|奇怪/g;
/** Whether the persona only asks herself, if she goes on after the question. Other words that address the user tell. */
function wonders(sentence: string): boolean {
  const others = sentence.replace(WONDERING, '');
  return others !== sentence && !/[你您要]/.test(others);
}

function isQuestion(sentence: string): boolean {
  const choice = sentence.search(CHOICE);
  return QUESTION_MARK.test(sentence) || (choice >= 0 && !FINDS_OUT.test(sentence.slice(0, choice)));
}

/**
 * Whether the persona's words, in any of their sentences, wait for an answer of the user. In doubt they do: a needless
 * pause costs the user a word, but a decision in their place may cost their files.
 */
export function asksUser(words: string): boolean {
  const text = words.replace(/https?:\/\/\S+/g, '').trim();
  const sentences = text.split(/(?<=[。！!？?…\n])/);
  return sentences.some(
    (sentence, place) =>
      WAITS.test(sentence) || (isQuestion(sentence) && (place === sentences.length - 1 || !wonders(sentence))),
  );
}
