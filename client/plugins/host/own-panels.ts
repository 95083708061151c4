/**
 * Panels that plug-ins make and show by themselves. While they show, they are layers like all others, so that going back
 * closes them. Their keys stay the plug-in's.
 */
import { closeLayer, type Layer, openLayer, openLayers } from '../../ui/layers.ts';
import { painted } from '../../ui/motion.ts';

const PANEL = '.modal-overlay';

/** What closes a panel, by the names and labels that plug-ins give it. */
const CLOSE_BUTTON = `.page-secondary-back, .mss-close, .readme-close, ${['关闭', '返回', '取消', '收起']
  .map((label) => `[aria-label^="${label}"]`)
  .join()}`;

/** What has been added to the page's body since the start. A panel may also stand somewhere inside it. */
const parts = new Set<Element>();
const layers = new Map<Element, Layer>();
let isWaiting = false;

export function watchOwnPanels() {
  const changed = new MutationObserver(followPanels);
  const added = new MutationObserver((records) => {
    for (const part of records.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(part instanceof Element)) continue;
      parts.add(part);
      changed.observe(part, { subtree: true, childList: true, attributeFilter: ['class', 'style', 'hidden'] });
      part.addEventListener('transitionend', followPanels);
    }
    void followPanels();
  });
  added.observe(document.body, { childList: true });
}

async function followPanels() {
  if (isWaiting) return;
  isWaiting = true;
  // Styles that change gradually have their new values only then.
  await painted();
  isWaiting = false;
  for (const part of parts) {
    if (!part.isConnected) parts.delete(part);
    for (const panel of [part, ...part.querySelectorAll(PANEL)])
      if (panel.matches(PANEL) && !layers.has(panel)) layers.set(panel, { element: panel });
  }
  for (const [panel, layer] of layers) {
    if (!isShown(panel) || isKnown(panel, layer)) closeLayer(layer);
    else if (!openLayers().includes(layer)) openLayer(layer);
    if (!panel.isConnected) layers.delete(panel);
  }
}

const isShown = (panel: Element) =>
  panel.matches(`${PANEL}:not(.hidden)`) &&
  panel.checkVisibility({ visibilityProperty: true }) &&
  getComputedStyle(panel).pointerEvents !== 'none';

/** Whether whoever shows the panel enters it among the layers, or has just closed it. */
const isKnown = (panel: Element, own: Layer) =>
  panel.matches('.animate-overlay-out') || openLayers().some((layer) => layer.element === panel && layer !== own);

/** Closes a panel by its close button or, if none shows, by a click beside it. */
export function dismissPanel(panel: Element) {
  const button = [panel.querySelector('#backendPanelClose'), panel.querySelector(CLOSE_BUTTON)].find(
    (found) => found?.checkVisibility() && !found.matches(':disabled'),
  );
  (button ?? panel).dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
}
