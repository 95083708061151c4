import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext } from 'playwright-core';

/** The addresses that open without a question; for `mailto:`, another program does. */
const SCHEMES = ['http:', 'https:', 'about:', 'blob:', 'data:', 'mailto:'];

/** How often new tabs are looked at until it is certain which one to close, and the time in between. */
const LOOKS = 40;
const LOOK_MS = 250;

/**
 * Keeps pages from what has the browser itself ask the user: how to print, and whether to open another program. Until
 * that is answered, no press reaches the page.
 */
export async function preventQuestions(context: BrowserContext) {
  await context.addInitScript(stayInPage, SCHEMES);
  /** How many new tabs want to open another program. There, the browser asks before any script runs. */
  let count = 0;
  context.on('requestfailed', async (request) => {
    if (SCHEMES.includes(new URL(request.url()).protocol)) return;
    count += 1;
    // Other new tabs may still wait for their pages.
    for (let look = 0; look < LOOKS && count > 0; look++) {
      if (await closeNewTabs(context, count).catch(() => true)) count = 0;
      else await wait(LOOK_MS);
    }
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
function stayInPage(schemes: string[]) {
  window.print = () => {};
  navigation.addEventListener('navigate', (event) => {
    if (schemes.includes(new URL(event.destination.url).protocol)) return;
    event.preventDefault();
    // The browser's driver waits for what a form leads to, unless the page goes somewhere within itself.
    queueMicrotask(() => history.replaceState(history.state, ''));
  });
  // A frame's first address causes no such event, but a policy holds for it. Empty frames have their page's.
  if (document.documentElement) return;
  const root = document.appendChild(document.createElement('html'));
  const policy = root.appendChild(document.createElement('head')).appendChild(document.createElement('meta'));
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = `frame-src ${schemes.join(' ')}`;
  root.remove();
}
