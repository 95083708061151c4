/**
 * Keeps a page that is being left from asking providers. Browsers end its requests before it is gone, which looks like a
 * lost connection, and whatever is asked again then is paid for and read by nobody.
 */

/** How long a page may take to leave. One that is there afterwards has stayed: no event of its own tells that. */
const LEAVING_MS = 10_000;

let staying: PromiseWithResolvers<void> | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
/** What has last told that the page is being left. */
let lastSign: Event | undefined;

function leave(sign: Event) {
  lastSign = sign;
  staying ??= Promise.withResolvers();
  clearTimeout(timer);
  timer = setTimeout(stay, LEAVING_MS);
}

function stay() {
  clearTimeout(timer);
  staying?.resolve();
  staying = undefined;
}

for (const event of ['beforeunload', 'pagehide']) addEventListener(event, leave);
// The browser may keep a page that was left, and show it again.
addEventListener('pageshow', stay);
// Whom the browser has asked whether to leave, and who then uses the page, has stayed.
for (const event of ['pointerdown', 'keydown'])
  addEventListener(event, () => lastSign?.defaultPrevented && stay(), { capture: true });

/** Completes at once, or for a page that is being left, when the user stays after all. */
export const whenStaying = async () => staying?.promise;
