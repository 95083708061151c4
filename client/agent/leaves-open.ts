/** Promises to act at once: 我这就改, 我换个办法试试. 晚点我再查 and 你可以试试 promise nothing now. */
const PROMISES =
  /这就|马上|立刻|稍等|等我|等一下|(?<![你您].{0,5})试试|(?<!(?:会儿?|晚点|下次|回头|改天).{0,4})我(?:再|先(?!不)|来|去|换)/;
/** Begins with the next step after a success: 甲建好了，接着我去建乙. */
const GOES_ON = /(?:接着|接下来|然后|现在|下面)(?:就|再)?(?:我|去|来)/;
const DONE = /[好完成][了啦]|搞定|完成/;
const DENIES = /没|不|失败|抱歉|对不起/;

/**
 * Whether the persona's words can't be the last that the user reads of a task: she only promises something or announces
 * the next step, or says that it is done although nothing `hasSucceeded`.
 */
export function leavesOpen(words: string, hasSucceeded: boolean): boolean {
  const isSaidToBeDone = DONE.test(words) && !DENIES.test(words);
  return isSaidToBeDone ? !hasSucceeded || GOES_ON.test(words) : PROMISES.test(words);
}
