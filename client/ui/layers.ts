/**
 * What is open above the page, from bottom to top, and how the user leaves each: panels, dialogs, menus, and whatever
 * else they would expect to go back from. Those who open a layer enter it here.
 */
import { port } from '../base/port.ts';
import { isComposingKey } from './keyboard.ts';

export interface Layer {
  readonly element: Element;
  /**
   * Called when the user goes back. The layer closes, takes one step back within itself, asks first, or stays. Panels
   * of plug-ins lack this function: they have keys and buttons of their own.
   */
  leave?(): void;
  /** Whether Escape leaves the layer when it is pressed on this element. Without this, it always does. */
  hearsEscape?(target: EventTarget | null): boolean;
  /** While the layer is on top, Escape reaches nothing else: not even the field with the focus. For menus and drags. */
  takesEscape?: boolean;
}

/** A layer has opened, closed, or come to the top. */
export const layersChanged = port<[]>('[Layers] 界面层变化后更新时出错:');

let layers: readonly Layer[] = [];
/** The open layers, the topmost last. */
export const openLayers = () => layers;

/** Opens a layer, or brings an open one to the top. */
export function openLayer(layer: Layer) {
  layers = [...layers.filter((other) => other !== layer), layer];
  layersChanged.call();
}

export function closeLayer(layer: Layer) {
  if (!layers.includes(layer)) return;
  layers = layers.filter((other) => other !== layer);
  layersChanged.call();
}

/** The topmost layer that Escape can leave from this element. */
function layerHearing(target: EventTarget | null): Layer | undefined {
  const panel = target instanceof Element ? target.closest('.modal-overlay') : null;
  const isOfPlugin = panel !== null && !layers.some(({ element, leave }) => element === panel && leave);
  return layers.findLast(
    ({ element, leave, hearsEscape, takesEscape }) =>
      leave && !element.closest('[inert]') && (takesEscape || !isOfPlugin) && (hearsEscape?.(target) ?? true),
  );
}

/** The layer that the key press under way is meant for. */
let hearing: Layer | undefined;

window.addEventListener(
  'keydown',
  (event) => {
    hearing = event.key === 'Escape' && !isComposingKey(event) ? layerHearing(event.target) : undefined;
    if (!hearing?.takesEscape) return;
    // The key isn't cancelled, or Safari wouldn't show where the focus goes.
    event.stopImmediatePropagation();
    hearing.leave!();
  },
  true,
);
// The element with the focus hears the key first. It may stop the key, as a search field does, or close the layer
// itself.
document.addEventListener('keydown', () => hearing && layers.includes(hearing) && hearing.leave!());
