import type { Page } from 'playwright-core';

/**
 * Listens as a screen reader does to what a page announces by itself. Returns what was heard since the last call, in
 * order.
 */
export async function listen(page: Page): Promise<() => Promise<string[]>> {
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    const regionOf = (node: Node) => {
      const region = node.parentElement?.closest<HTMLElement>(
        '[role="status"], [role="alert"], [role="log"], [aria-live]',
      );
      const isSilent = !region || region.ariaLive === 'off' || region.closest('[inert]') || !region.checkVisibility();
      return isSilent ? null : region;
    };
    new MutationObserver((changes) => {
      // Some regions are read as a whole whenever something in them changes.
      const spoken = new Set<Node>();
      for (const { type, target, addedNodes } of changes)
        for (const node of type === 'characterData' ? [target] : addedNodes) {
          const region = regionOf(node);
          const isWhole = region && (region.ariaAtomic ?? String(region.role !== 'log')) === 'true';
          if (region) spoken.add(isWhole ? region : node);
        }
      heard.push(...[...spoken].map(({ textContent }) => textContent!.trim()).filter(Boolean));
    }).observe(document.body, { childList: true, characterData: true, subtree: true });
  });
  return () => page.evaluate(() => (window as unknown as { heard: string[] }).heard.splice(0));
}
