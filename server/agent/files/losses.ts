/** Keeps texts of the user from getting lost: the persona writes a file anew as a whole, from what she knows of it. */
import { createHash } from 'node:crypto';
import { Refused } from '../../http.ts';
import { BROKEN, type Decoded } from './encoding.ts';

/** A file as she has last read or written it. */
export interface Seen {
  state: string;
  /** Whether she knows all of it, and not only its beginning. */
  isWhole: boolean;
}

/** How much of a file tells its state, beside its length. More isn't read of a large one. */
const SAMPLE_BYTES = 200_000;

/** Tells whether a file is still the same. `bytes` may be only its beginning. */
export const stateOf = (bytes: Buffer, length = bytes.length): string =>
  `${length} ${createHash('sha1').update(bytes.subarray(0, SAMPLE_BYTES)).digest('base64')}`;

const EMPTY = stateOf(Buffer.alloc(0));

/** Checks that the persona knows the text that a new one will replace. */
export function checkKnown(path: string, state: string, text: string, seen?: Seen) {
  if (state === EMPTY) return;
  // Some models name the file first, and write its text where nobody looks for it.
  if (text.trim() === '')
    throw loss(
      'NO_CONTENT',
      path,
      '没有给出内容，原来的内容会全部丢掉。请连同完整的内容再保存一次；真要清空它，就用电脑命令',
    );
  if (seen && seen.state !== state)
    throw loss(
      'HAS_CHANGED',
      path,
      '你上次读写它以后，里面的内容又变了，照旧的内容写会丢掉新的。请先读一遍，把要改的改进去，再保存',
    );
  if (seen && !seen.isWhole) throw loss('PARTLY_KNOWN', path, `它太长，你只读过开头，后面的会全部丢掉。${BY_COMMAND}`);
}

const REST =
  '(以下|后面|其余|其他|剩余|余下|中间|此处)的?(内容|部分|文字|代码|章节)?(都|均|保持)?(不变|省略|同上|同前|略)';
const REST_IN_ENGLISH = '(existing|(the )?rest of (the|your)) (code|content|text|file)( (unchanged|here))?';
/** A line by which models spare themselves a long text: “（其余内容不变）”, “// ... existing code ...”. */
const GAP = new RegExp(`^[^\\p{L}\\n]*(${REST}|${REST_IN_ENGLISH})[^\\p{L}\\n]*$`, 'imu');

/** Checks that a new text has no gaps where the `old` one has words. */
export function checkComplete(path: string, text: string, old: Decoded) {
  if (old.broken > 0 && text.includes(BROKEN))
    throw loss(
      'STILL_BROKEN',
      path,
      `${BROKEN} 是原文件里损坏的字，照抄回去，那里原来的字节就没有了。${BY_COMMAND}；或者先问用户，再把 ${BROKEN} 换成正确的字，或去掉`,
    );
  const [gap] = GAP.exec(text) ?? [];
  if (gap && !old.text.includes(gap) && !keepsAllLines(text, old.text))
    throw loss(
      'LEFT_OUT',
      path,
      `“${gap.trim()}”会照样写进文件，原来的那一部分就没有了。请给出全部内容；太长的话，${BY_COMMAND}`,
    );
}

function keepsAllLines(text: string, old: string): boolean {
  const lines = new Set(['', ...text.split('\n').map((line) => line.trim())]);
  return old.split('\n').every((line) => lines.has(line.trim()));
}

const BY_COMMAND = '请用电脑命令只改要改的地方';

const loss = (code: string, path: string, reason: string) => new Refused(409, code, `没有写 ${path}：${reason}。`);
