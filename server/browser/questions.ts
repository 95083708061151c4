import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext } from 'playwright-core';
import { isWholePage } from './loading.ts';

/** Addresses that only another program opens; the browser asks before it does. Mail programs open without that. */
const FOREIGN = String.raw`^\s*(?!(?:https?|about|blob|data|mailto|javascript):)[a-z][a-z\d+.-]*:`;

/** How often new tabs are looked at until it is certain which one to close, and the time in between. */
const LOOKS = 40;
const LOOK_MS = 250;

/**
 * Keeps pages from what has the browser itself ask the user: how to print, and whether to open another program. Until
 * that is answered, no press reaches the page.
 */
export async function preventQuestions(context: BrowserContext) {
  await context.addInitScript(stayInPage, FOREIGN);
  const isForeign = new RegExp(FOREIGN, 'i');
  /** How many new tabs want to open another program. There, the browser asks before any script runs. */
  let count = 0;
  context.on('requestfailed', async (request) => {
    if (!isForeign.test(request.url()) || !isWholePage(request)) return;
    count += 1;
    // Other new tabs may still wait for their pages.
    for (let look = 0; look < LOOKS && count > 0; look++) {
      if (await closeNewTabs(context, count).catch(() => true)) count = 0;
      else await wait(LOOK_MS);
    }
    count = 0;
  });
}

/**
 * Closes the tabs that pages have opened and that show none yet, unless there are more than `most`. The driver doesn't
 * tell of all of them.
 */
async function closeNewTabs(context: BrowserContext, most: number): Promise<boolean> {
  const browser = await context.newCDPSession(context.pages()[0]!);
  const { targetInfos } = await browser.send('Target.getTargets');
  const tabs = targetInfos.filter(({ openerId, url }) => openerId && /^(about:blank)?$/.test(url));
  const isCertain = tabs.length <= most;
  if (isCertain) await Promise.all(tabs.map(({ targetId }) => browser.send('Target.closeTarget', { targetId })));
  await browser.detach();
  return isCertain;
}

/** Runs in each document before its own scripts. */
function stayInPage(foreign: string) {
  const isForeign = new RegExp(foreign, 'i');
  window.print = () => {};
  navigation.addEventListener('navigate', (event) => {
    if (!isForeign.test(event.destination.url)) return;
    event.preventDefault();
    // The browser's driver waits for what a form leads to, unless the page goes somewhere within itself.
    queueMicrotask(() => history.replaceState(history.state, ''));
  });
  // A frame's first address causes no such event.
  const emptyFrames = () => {
    for (const frame of document.querySelectorAll('iframe, frame')) {
      if (!isForeign.test(frame.getAttribute('src') ?? '')) continue;
      frame.removeAttribute('src');
      frame.replaceWith(frame.cloneNode());
    }
  };
  const changes = { subtree: true, childList: true, attributes: true, attributeFilter: ['src'] };
  new MutationObserver(emptyFrames).observe(document, changes);
}
