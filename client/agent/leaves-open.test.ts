import { expect, test } from 'vitest';
import { leavesOpen } from './leaves-open.ts';

test.each([
  ['我这就帮你改过来～', true, true],
  ['没写成，磁盘满了。我换个办法。', false, true],
  ['已经保存好啦！', false, true],
  ['已经保存好啦！', true, false],
  ['甲建好了，接着我去建乙。', true, true],
  ['都建好了，接下来就看你的啦。', true, false],
  ['没写成，磁盘满了。', false, false],
  ['没查到，过一会儿我再帮你查～', false, false],
  ['没查到呢，你可以试试手机上的天气。', false, false],
  ['写好了，在桌面上。', true, false],
  ['', false, false],
])('%s (succeeded: %s)', (words, hasSucceeded, isOpen) => expect(leavesOpen(words, hasSucceeded)).toBe(isOpen));
