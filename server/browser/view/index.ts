/**
 * Changes what the library finds in a page, so that its tree has what we need and no secret. Its scripts have objects
 * of their own for the page's elements: neither the page nor the user notices, and nothing is ever written that would
 * have to be taken out again.
 */
import type { Frame } from 'playwright-core';
import { showControls } from './controls.ts';
import { keepLines } from './lines.ts';
import { prepare } from './prepare.ts';
import { hideSecrets } from './secrets.ts';

const ENGINE = 'ostrel-view';

let changed: Promise<void> | undefined;

/** To be called before the first browser starts. Without this, none may. */
export const changeView = () => (changed ??= register());

async function register() {
  const { selectors } = await import('playwright-core');
  const content = `(${prepare})(${[hideSecrets, keepLines, showControls].join()})`;
  await selectors.register(ENGINE, { content }, { contentScript: true });
}

/** Completes when the library has come to this frame. */
export const reach = (frame: Frame) => frame.locator(`${ENGINE}=`).count();
