import type { BrowserContext } from 'playwright-core';

/** The addresses that open without a question; for `mailto:`, another program does. */
const SCHEMES = ['http:', 'https:', 'about:', 'blob:', 'data:', 'mailto:'];

/**
 * Keeps pages from what has the browser itself ask the user: how to print, and whether to open another program. Until
 * that is answered, no press reaches the page.
 */
export async function preventQuestions(context: BrowserContext) {
  await context.addInitScript(stayInPage, SCHEMES);
  // For a new tab, the browser asks before any script runs there.
  context.on('requestfailed', (request) => {
    if (!SCHEMES.includes(new URL(request.url()).protocol)) void closeNewTabs(context).catch(() => {});
  });
}

/** Closes the tabs that pages have opened and that show none yet. The driver doesn't tell of all of them. */
async function closeNewTabs(context: BrowserContext) {
  const browser = await context.newCDPSession(context.pages()[0]!);
  const { targetInfos } = await browser.send('Target.getTargets');
  const tabs = targetInfos.filter(({ openerId, url }) => openerId && /^(about:blank)?$/.test(url));
  await Promise.all(tabs.map(({ targetId }) => browser.send('Target.closeTarget', { targetId })));
  await browser.detach();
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
