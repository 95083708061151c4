import type { Browser } from 'playwright-core';
import { median, type Rows } from './measure.ts';
import { longAndShort } from './open-conversation.ts';

const RUNS = 15;
const CONVERSATIONS = 30;
/** In the open one, and in each of the others. */
const MESSAGES = [300, 20] as const;

declare global {
  interface Window {
    /** The time of the first frame in which the page's content is seen. */
    shownAt?: number;
    /** The time at which a message has been sent. */
    sentAt?: number;
  }
}

/** Notes when the content is first seen. Runs in the page before anything else. */
export function watchShown() {
  const look = () => {
    const isSeen = document.body?.innerText && !('uiBoot' in document.documentElement.dataset);
    if (isSeen) window.shownAt = performance.now();
    else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

/** Writes a message as soon as the content is seen, and presses Enter until it stands in the conversation. */
function sendAtOnce() {
  const words = `现在是 ${Date.now()}`;
  const tryIt = () => {
    const fields = window.shownAt
      ? document.querySelectorAll<HTMLTextAreaElement>('#initialTextInput, #textInput')
      : [];
    const field = [...fields].find((each) => each.checkVisibility());
    if (field) {
      field.value = words;
      field.dispatchEvent(new Event('input', { bubbles: true }));
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    }
    const last = [...document.querySelectorAll('.message-item')].at(-1);
    if (last?.textContent.includes(words)) window.sentAt = performance.now();
    else requestAnimationFrame(tryIt);
  };
  requestAnimationFrame(tryIt);
}

/**
 * The time from opening the address to the moment at which the user sees the open conversation and has sent a message
 * there, against a page with one letter on it.
 */
export async function* measurePageStart(browser: Browser, url: string): Rows {
  const conversations = Array.from({ length: CONVERSATIONS }, (_, at) => ({
    ...longAndShort(MESSAGES[at ? 1 : 0])[0],
    id: `c${at}`,
  }));
  const data = {
    ostrel_open_conversations: JSON.stringify(conversations),
    ostrel_open_current_conv: 'c0',
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
  };
  const headers = { 'content-type': 'application/json' };
  await fetch(`${url}/api/store`, { method: 'POST', headers, body: JSON.stringify({ data }) });

  const context = await browser.newContext({ baseURL: url });
  await context.addInitScript(watchShown);
  await context.addInitScript(sendAtOnce);
  const open = (path: string, moment: 'shownAt' | 'sentAt') => async () => {
    const page = await context.newPage();
    await page.goto(path);
    const reached = await page.waitForFunction((name) => window[name], moment);
    const time = (await reached.jsonValue()) as number;
    await page.close();
    return time;
  };
  const [ours, empty] = [open('/', 'sentAt'), open('/empty.html', 'shownAt')];
  await ours();
  await empty();
  yield {
    what: 'page opened to a message sent, against an empty page shown',
    unit: 'ms',
    ours: await median(RUNS, ours),
    yardstick: await median(RUNS, empty),
  };
}
