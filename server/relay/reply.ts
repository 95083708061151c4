import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { RELAYED_HEADER } from '../../common/protocol.ts';

/** Cookies and sign-in prompts of a provider must not take effect on our own page. */
const PASSED_HEADERS = ['content-type', 'content-encoding', 'content-length', 'retry-after'];
/** Longer than any provider may be silent: a page that takes nothing for this long is gone. */
const PAGE_STALLED_MS = 15 * 60_000;

/**
 * Gives the provider's reply to the page as it comes; true when the page got all of it.
 *
 * What breaks on one side breaks the other: the page never takes a torn reply for a whole one,
 * and the provider doesn't write on for a page that has left.
 */
export async function passReply(
  reply: IncomingMessage,
  page: ServerResponse,
  longestSilenceMs: number,
): Promise<boolean> {
  const headers = Object.entries(reply.headers).filter(([name]) => PASSED_HEADERS.includes(name));
  page.writeHead(reply.statusCode!, {
    ...Object.fromEntries(headers),
    [RELAYED_HEADER]: '1',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  });
  page.flushHeaders();
  page.setTimeout(PAGE_STALLED_MS);

  const silence = setTimeout(() => {
    // While the page still has to read, it is the provider who waits.
    if (page.writableNeedDrain) silence.refresh();
    else reply.destroy(new Error('太久没有新数据'));
  }, longestSilenceMs);
  reply.on('data', () => silence.refresh());
  page.on('drain', () => silence.refresh());
  try {
    await pipeline(reply, page);
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(silence);
  }
}
