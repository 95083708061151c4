/**
 * Decides what the browser's driver, `playwright-core`, finds in a page.
 *
 * The driver's tree of a page is what she reads, but it holds passwords, and lacks line breaks and controls that a page
 * has drawn itself. No option changes that, and the finished tree no longer tells. So the driver is given other answers
 * while it builds the tree: the functions here replace properties of the DOM's prototypes, such as `value` or
 * `nodeValue`. They do so in the world of the driver's own scripts, which share the page's elements but not its
 * prototypes: neither the page nor the user notices, and nothing has to be undone. The driver also goes by these answers
 * when it presses something, which is why `press.ts` looks for what is really there.
 *
 * The driver offers no such hook. It runs the code of a selector engine when it comes to a document, before it reads
 * there, so all this is registered as an engine, which finds nothing. The functions get there as text: they can use only
 * their arguments and what the browser has.
 *
 * An update of the driver may read through other properties than those replaced here. Then passwords reach the AI
 * provider, or lines and controls are missing, without any error: `snapshot.test.ts` and `steps.test.ts` fail. How it
 * reads is told by `generateAriaTree` in its `lib/coreBundle.js`.
 */
import type { Frame } from 'playwright-core';
import { markChosen } from './chosen.ts';
import { showControls } from './controls.ts';
import { nameIcons } from './icons.ts';
import { keepLines } from './lines.ts';
import * as marks from './marks.ts';
import { prepare } from './prepare.ts';
import { hideSecrets } from './secrets.ts';
import { showTargets } from './targets.ts';

const ENGINE = 'ostrel-view';

let changed: Promise<void> | undefined;

/** To be called before the first browser starts. What the driver has come to by then stays unchanged. */
export const changeView = () => (changed ??= register());

async function register() {
  const { selectors } = await import('playwright-core');
  const content = `(${prepare})(${[JSON.stringify(marks), hideSecrets, keepLines, showControls, showTargets, nameIcons, markChosen].join()})`;
  await selectors.register(ENGINE, { content }, { contentScript: true });
}

/** Completes when the driver has come to this frame. */
export const reach = (frame: Frame) => frame.locator(`${ENGINE}=`).count();
