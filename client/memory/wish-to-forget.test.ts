/*
 * Runs asksToForget without names over sentences split at "|": the first list must count as wishes
 * to forget, the second must not.
 */
import { expect, test } from 'vitest';
import { asksToForget } from './wish-to-forget.ts';

test.each(
  (
    '陆明的事，你忘了吧|就当没发生过，以后不提他了|你不用记得陆明了|麻烦你忘一下|把他从你脑子里删掉|能不能把陆明忘了？|你能忘掉他吗|把他忘了，好吗|忘了陆明|忘掉他|帮我忘了这件事|请忘记陆明|陆明的事你忘了好不好|' +
    '前男友的事别再提了|以后不要再提他|别提到陆明|别再提了|我不想再听到这个名字|以后别再说起他|就当没说过|对了 上次说我师傅那个…就当我没讲过 以后也别提|当我没讲过|你就当我什么都没说|' +
    '这个别记|不要记下来|把关于陆明的记忆删掉|从你的记忆里抹掉他|Forget him.|please delete everything about Tom|can you forget him?'
  ).split('|'),
)('"%s" is a wish', (text) => expect(asksToForget(text)).toBe(true));

// "把桌面的截图删掉" holds a verb of deletion, but that counts only beside a known name, and none is
// passed.
test.each(
  (
    '你忘了吧？|忘了吗|你是不是忘了|你忘了没|陆明是谁，你忘了？|我忘了带伞|别忘了提醒我|不要忘记吃药|我忘不了他|难忘的一天|' +
    '说|忘|跟你说，我不在阿里上班了|把桌面的截图删掉|清空回收站'
  ).split('|'),
)('"%s" is none', (text) => expect(asksToForget(text)).toBe(false));
