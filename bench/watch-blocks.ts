/** What the page notes about its own reactions. */
interface Watch {
  /** The longest time during which the page could react to nothing. */
  blocked: number;
}

declare global {
  interface Window {
    watch: Watch;
  }
}

/** Notes how long the page stands still. Runs in the page before anything else. */
export function watchBlocks() {
  window.watch = { blocked: 0 };
  const { port1, port2 } = new MessageChannel();
  let last = performance.now();
  port1.onmessage = () => {
    const now = performance.now();
    window.watch.blocked = Math.max(window.watch.blocked, now - last);
    last = now;
    port2.postMessage(null);
  };
  port2.postMessage(null);
}
