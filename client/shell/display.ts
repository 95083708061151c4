/** The display preferences: the shape of the bubbles and the glow behind the page. */
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { Store } from '../platform/store/index.ts';
import { markChosen } from '../ui/choice.ts';

const BUBBLE_KEY = 'ostrel_rd_bubble';
const TEXTURE_KEY = 'ostrel_rd_texture';

/**
 * With nothing stored, or an empty value, the shape is `round`.
 */
const bubbleShape = () => Store.getItem(BUBBLE_KEY) || 'round';
const backgroundGlow = () => Store.getItem(TEXTURE_KEY) || 'on';

/**
 * Both are looked up on import, so the page's markup must exist by then.
 */
const shapes = document.querySelectorAll<HTMLElement>('[data-rd-bubble]');
const glow = document.querySelector<HTMLElement>('[data-rd-texture]')!;

export function startDisplayPreferences() {
  for (const button of shapes) button.addEventListener('click', () => choose(BUBBLE_KEY, button.dataset.rdBubble!));
  glow.addEventListener('click', () => choose(TEXTURE_KEY, backgroundGlow() === 'off' ? 'on' : 'off'));
  // A change on another device is already in the store, so it only needs to be shown.
  whenChangedElsewhere([BUBBLE_KEY, TEXTURE_KEY], applyVisualPrefs);
  applyVisualPrefs();
}

/**
 * Storing comes first, because `applyVisualPrefs` takes no value and reads both preferences back
 * from the store.
 */
function choose(key: string, value: string) {
  Store.setItem(key, value);
  applyVisualPrefs();
}

function applyVisualPrefs() {
  const { dataset } = document.documentElement;
  dataset.bubble = bubbleShape();
  dataset.texture = backgroundGlow();
  markChosen(shapes, (button) => button.dataset.rdBubble === bubbleShape());
  document.getElementById('bubblePreviewMode')!.textContent = bubbleShape() === 'compact' ? '紧凑' : '圆润';
  // Only `off` counts as off, here as in the click handler, so an unknown stored value shows the
  // switch as on.
  glow.classList.toggle('is-on', backgroundGlow() !== 'off');
  glow.ariaChecked = String(backgroundGlow() !== 'off');
}

/** For plug-ins, which call `apply` to show the stored preferences again. */
export const OstrelRdVisual = { apply: applyVisualPrefs };
