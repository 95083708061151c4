/** Shows the display preferences: the page follows them, and the settings say what they are. */
import { markChosen } from '../ui/choice.ts';
import {
  backgroundGlow,
  bubbleShape,
  chooseBackgroundGlow,
  chooseBubbleShape,
  displayChanged,
} from './display-preferences.ts';

const shapes = document.querySelectorAll<HTMLElement>('[data-rd-bubble]');
/**
 * The switch may be absent, hence the optional calls on it below.
 */
const glow = document.querySelector<HTMLElement>('[data-rd-texture]');

export function startDisplayPreferences() {
  for (const button of shapes) button.addEventListener('click', () => chooseBubbleShape(button.dataset.rdBubble!));
  // The stored value decides, not the look of the switch: `off` turns the glow on, and everything
  // else turns it off.
  glow?.addEventListener('click', () => chooseBackgroundGlow(backgroundGlow() === 'off'));
  // The click handlers only store a choice. It becomes visible through this listener, which also
  // hears of changes on other devices.
  displayChanged.add(applyVisualPrefs);
  applyVisualPrefs();
}

function applyVisualPrefs() {
  const { dataset } = document.documentElement;
  // Both values go onto the root element as data attributes, `data-bubble` and `data-texture`.
  dataset.bubble = bubbleShape();
  dataset.texture = backgroundGlow();
  markChosen(shapes, (button) => button.dataset.rdBubble === bubbleShape());
  document.getElementById('bubblePreviewMode')!.textContent = bubbleShape() === 'compact' ? '紧凑' : '圆润';
  glow?.classList.toggle('is-on', backgroundGlow() !== 'off');
  glow?.setAttribute('aria-checked', String(backgroundGlow() !== 'off'));
}

/** For plug-ins. */
export const OstrelRdVisual = { apply: applyVisualPrefs };
