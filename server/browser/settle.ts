import { setTimeout as wait } from 'node:timers/promises';
import type { Activity } from './activity.ts';
import { changedNumbers, withoutNumbers } from './running-text.ts';
import type { Snapshot } from './snapshot.ts';

const PAUSE_MS = 250;
/** A page that has waited for nothing this long is still, unless it goes on writing. */
const QUIET_MS = 500;
/** The same for a page that shows nothing new yet, and how long it may go on writing. */
const SILENT_MS = 3000;
/** How long she waits for a page to become still: some never are. */
const BUSY_MS = 5000;
/** How long she waits for a page's first words. */
const EMPTY_MS = 10_000;

/** The most characters of a page that is there only until the next one, such as "登录成功，正在跳转…". */
const MAX_INTERIM = 100;

/** What pages do while she has to wait. Much else goes on there all the time: "正在热映", "正在抢购", "正在报名". */
const WORK = `(${[
  '加载|提交|处理|登录|保存|发送|查询|搜索|验证|校验|核对|识别|计算|排队|跳转|转接|打开|连接|进入|获取|读取',
  '创建|生成|上传|下载|刷新|思考|输入|支付|付款|扣款|转账|充值|退款|结算|下单|确认|取消|订购|预订|订票|出票|抢票|占座|锁座|锁定|领取|兑换|注册',
].join('|')})`;
/** What a page says while it is at work, also "正在为您转接". */
const WORKING = new RegExp(`${WORK}中|正在\\p{Script=Han}{0,4}${WORK}|请稍[候等]|loading`, 'iu');

/**
 * Whether a page shows nothing new but the time, or that something is off now, as a button while an order is being sent.
 * That the cursor has left a field is her own doing.
 */
export function isUnchanged({ shown, cursor, at }: Snapshot, before: Snapshot | null): boolean {
  if (!before || (cursor && cursor !== before.cursor)) return false;
  const [old, now] = [before.shown, shown].map((text) => text.replaceAll(/（不可用）|、不可用/g, ''));
  return changedNumbers(old!, now!, (at - before.at) / 1000)?.length === 0;
}

/** Whether a page shows that it has done what she wanted. `isPress` tells a press from text and addresses. */
export function isAnswer(snapshot: Snapshot, before: Snapshot | null, isPress: boolean): boolean {
  const { page, url, shown } = snapshot;
  const isElsewhere = page !== before?.page || url !== before.url;
  // What she types stands there at once, and the same address loads the same page.
  if (!isPress && !isElsewhere) return true;
  if (isUnchanged(snapshot, before)) return page !== before?.page;
  const known = new Set(withoutNumbers(before?.shown ?? '').split('\n'));
  const isAtWork = withoutNumbers(shown)
    .split('\n')
    .some((line) => WORKING.test(line) && !known.has(line));
  return !isAtWork || (isElsewhere && shown.length > MAX_INTERIM);
}

interface Reader {
  /** Completes when the page that is opening has answered. */
  opened(): Promise<unknown>;
  /** The page's plain words, which are there faster than a reading. */
  words(): Promise<string>;
  /** Reads the page. Gives null when it changes meanwhile, unless this is the `last` attempt. */
  read(isLast: boolean): Promise<Snapshot | null>;
  /** Whether what she has read will do. Otherwise the page has longer. */
  isAnswer(snapshot: Snapshot): boolean;
  /** Whether the step has set nothing off. */
  isPassive: boolean;
  signal: AbortSignal;
}

/** Reads a page when it has done what the step has set off, or after a few seconds as far as it has got. */
export async function readWhenStill(activity: Activity, reader: Reader): Promise<Snapshot> {
  const { opened, read, isPassive, signal } = reader;
  // The time until a new page answers doesn't count.
  let waited = 0;
  async function spend<R>(work: Promise<R>): Promise<R> {
    const start = performance.now();
    const result = await work;
    waited += performance.now() - start;
    return result;
  }
  const quietFor = (isEmpty = false) => Math.min(activity.quietFor(isEmpty), isPassive ? Infinity : waited);
  let words = '';
  let isWriting = false;
  for (;;) {
    await opened();
    const isLast = waited >= BUSY_MS;
    if (isLast || (quietFor() >= QUIET_MS && !(isWriting && waited < SILENT_MS))) {
      const snapshot = await spend(read(isLast));
      if (snapshot) {
        const { isEmpty } = snapshot;
        const isOwed = !isPassive && (isEmpty || !reader.isAnswer(snapshot));
        const isStill = quietFor(isEmpty) >= (isOwed ? SILENT_MS : QUIET_MS);
        if (isStill || waited >= (isEmpty ? EMPTY_MS : BUSY_MS)) return snapshot;
      }
    } else {
      // Clocks and counters go on for ever.
      const now = (await spend(reader.words())).replace(/\d+/g, '');
      isWriting = now !== words;
      words = now;
    }
    await spend(wait(PAUSE_MS, undefined, { signal }));
  }
}
