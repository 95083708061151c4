/** Lines for the server's log that wait until the server inside the app is up. */
import type { ClientLogItem } from '../../../common/protocol/log.ts';
import { isRecord, parseJson, textOf } from '../../base/json.ts';
import { warnInConsole } from '../log-forwarding/index.ts';

const BEACON_QUEUE_MAX = 100;
/** Browsers allow 64 KiB for all requests together that may outlive the page. */
const BEACON_BATCH_BYTES = 48 * 1024;

interface LogServer {
  isUp(): boolean;
  /** Posts lines as JSON. */
  post(body: string, keepalive: boolean): Promise<Response>;
}

export function openLogQueue(server: LogServer) {
  const waiting: ClientLogItem[] = [];
  let dropped = 0;
  let isFlushing = false;

  /** Keeps the latest lines. */
  function trim() {
    const surplus = Math.max(0, waiting.length - BEACON_QUEUE_MAX);
    waiting.splice(0, surplus);
    dropped += surplus;
  }

  /** Sends what waits. What can't be delivered now goes with the next lines. */
  async function flush() {
    if (isFlushing) return;
    isFlushing = true;
    while (waiting.length > 0 && server.isUp()) {
      const { count, size } = nextBatch(waiting);
      const batch = waiting.splice(0, count);
      if (await isSettled(server.post(JSON.stringify({ items: batch }), size <= BEACON_BATCH_BYTES))) continue;
      waiting.unshift(...batch);
      trim();
      break;
    }
    isFlushing = false;
    if (waiting.length > 0 || dropped === 0) return;
    // The log forwarding would bring this line back into the queue.
    warnInConsole(`[Native] 前端日志队列溢出，丢弃了 ${dropped} 条最旧记录`);
    dropped = 0;
  }

  return {
    flush,
    /** Takes the content of a beacon. One that isn't a list of lines is ignored. */
    async add(beacon: unknown) {
      const text = beacon instanceof Blob ? await beacon.text() : beacon;
      const items: unknown = typeof text === 'string' && parseJson(text)?.items;
      if (!Array.isArray(items)) return;
      waiting.push(...items.filter(isRecord).map(readLine));
      trim();
      await flush();
    },
  };
}

const LEVELS: readonly unknown[] = ['error', 'warn', 'debug', 'info'] satisfies ClientLogItem['level'][];

/** A line as the server takes it: it would refuse all of them for a level that it doesn't know. */
const readLine = ({ level, text, page }: Record<string, unknown>): ClientLogItem => ({
  level: LEVELS.includes(level) ? (level as ClientLogItem['level']) : 'info',
  text: textOf(text),
  page: textOf(page),
});

/** As many of the oldest lines as fit into a request, but at least one. */
function nextBatch(waiting: readonly ClientLogItem[]) {
  let [count, size] = [0, 2];
  for (const line of waiting) {
    const more = new Blob([JSON.stringify(line)]).size + 1;
    if (count > 0 && size + more > BEACON_BATCH_BYTES) break;
    count += 1;
    size += more;
  }
  return { count, size };
}

/** Whether lines needn't be sent again: they have arrived, or would never be taken. */
async function isSettled(reply: Promise<Response>): Promise<boolean> {
  const { ok, status, body } = await reply.catch(() => Response.error());
  // A reply that nobody reads stays open.
  await body?.cancel();
  return ok || [400, 404, 413, 415].includes(status);
}
