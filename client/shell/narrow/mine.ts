/** The page "我的" of narrow pages, which leads to all settings. */
import { closeOverlay, whenOverlay } from '../../state/view.ts';
import { closeLayer, type Layer, openLayer } from '../../ui/layers.ts';

const page = document.getElementById('mobileMine')!;
const layer: Layer = { element: page, leave: closeOverlay };

export function startMine() {
  whenOverlay(
    'mine',
    () => {
      page.classList.add('open');
      openLayer(layer);
    },
    () => {
      page.classList.remove('open');
      closeLayer(layer);
    },
  );
}
