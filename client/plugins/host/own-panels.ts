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

const layers = new Map<Element, Layer>();

export function watchOwnPanels() {
  const restyled = new MutationObserver(followPanels);
  const added = new MutationObserver((records) => {
    for (const node of records.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(node instanceof Element)) continue;
      for (const panel of [node, ...node.querySelectorAll(PANEL)].filter((part) => part.matches(PANEL))) {
        layers.set(panel, { element: panel });
        restyled.observe(panel, { attributeFilter: ['class', 'style', 'hidden'] });
        panel.addEventListener('transitionend', followPanels);
      }
    }
    if (layers.size > 0) void followPanels();
  });
  added.observe(document.body, { childList: true });
}

async function followPanels() {
  // Styles that change gradually have their new values only then.
  await painted();
  for (const [panel, layer] of layers) {
    if (!isShown(panel) || isKnown(panel, layer)) closeLayer(layer);
    else if (!openLayers().includes(layer)) openLayer(layer);
    if (!panel.isConnected) layers.delete(panel);
  }
}

const isShown = (panel: Element) =>
  !panel.matches('.hidden') &&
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
