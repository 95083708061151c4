import type { BrowserContext, Frame, Page, Request } from 'playwright-core';
import type { BrowserProxy } from './proxy.ts';
import { within } from './within.ts';

/** How long a new address has to answer. */
const ANSWER_MS = 20_000;
/** How long the browser may take to show its own page about a failure. */
const ERROR_MS = 5000;

/** Watches which addresses the tabs ask for, and what comes of that. */
export function watchLoading(context: BrowserContext, proxy: BrowserProxy, currentTab: () => Promise<Page>) {
  /** The latest request for each page, also for embedded ones. */
  const asked = new WeakMap<Frame, Request>();
  /** The latest request for a whole page, until it is answered or has failed, and its tab is there. */
  let loading: Promise<unknown> | null = null;

  context.on('request', (request) => {
    const isPage = isWholePage(request);
    if (!isPage) return void (request.isNavigationRequest() && asked.set(request.frame(), request));
    const outcome = follow(request, isPage === 'new').catch(() => {});
    loading = outcome;
    void outcome.then(() => {
      if (loading === outcome) loading = null;
    });
  });

  /** Completes when the tab shows the answer, or the browser's own page about the failure. */
  async function follow(request: Request, isNew: boolean) {
    const page = isNew ? await context.waitForEvent('page', { timeout: 0 }) : request.frame().page();
    asked.set(page.mainFrame(), request);
    // After an abort, such as for a download, the page stays as it is.
    if ((await request.response()) || request.failure()?.errorText.includes('ERR_ABORTED')) return;
    if (!showsError(page))
      await page.waitForEvent('framenavigated', { predicate: () => showsError(page), timeout: ERROR_MS });
  }

  return {
    isLoading: () => loading !== null,
    /** Waits for the answer, and says whether that took too long. */
    isLate: async () => loading !== null && (await within(ANSWER_MS, loading, 'late')) === 'late',
    /** Stops a page that is loading, since the browser keeps all else back from it. */
    async stopLoading() {
      if (!loading) return;
      const page = await currentTab();
      // The browser is about to say what went wrong, and mustn't be kept from that.
      if (asked.get(page.mainFrame())?.failure()) return;
      loading = null;
      const browser = await context.newCDPSession(page);
      await browser.send('Page.stopLoading');
      await browser.detach();
    },
    failureIn(frame: Frame, error?: string): string {
      const request = asked.get(frame);
      const url = request?.url() ?? '';
      const reason = proxy.failure(url) ?? explainFailure(error ?? request?.failure()?.errorText ?? '');
      // A page may have written its own words into the rest of the address.
      return `${URL.parse(url)?.host ?? ''}（${reason}）`;
    },
  };
}

/** Whether the page is the browser's own about an address that it couldn't open. */
export const showsError = (page: Page) => page.url().startsWith('chrome-error:');

/** Whether a tab asks for its page, and whether that tab is so new that its `page` event is still to come. */
export function isWholePage(request: Request): boolean | 'new' {
  if (!request.isNavigationRequest()) return false;
  try {
    return request.frame().parentFrame() === null;
  } catch {
    return 'new';
  }
}

/** Reasons for what the proxy can't tell, by the browser's error. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/ERR_CERT|ERR_SSL/, '它的安全证书有问题，浏览器没有打开'],
  [/TOO_MANY_REDIRECTS/, '它一直在转来转去'],
  [/BLOCKED_BY_RESPONSE/, '它不让别的网页嵌着它'],
  [/UNSAFE_PORT/, '这个端口不是给网页用的，浏览器不打开它'],
  [/TIMED_OUT/, '等了很久也没有回应'],
  [/RESPONSE_CODE_FAILURE/, '它的服务器只回了一个错误，没有网页'],
  [/EMPTY_RESPONSE|CONNECTION|TUNNEL/, '它的服务器没有回答就断开了'],
];

function explainFailure(error: string): string {
  const reason = REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? '浏览器打不开它';
  return error ? `${reason}：${error}` : reason;
}
