/** A scale with two handles, on which the model's context is shared out among the tiers. */
import { html, nothing, type TemplateResult } from '../../ui/template.ts';
import {
  memoryTierEffective,
  memoryTierFormatTokens as format,
  type MemoryTierSizes,
  normalizeMemoryTierConfig,
} from '../tiers/config.ts';

/** The handle at the end of a tier. */
type Boundary = 'idle_tokens' | 'warm_tokens';

const DRAG_STEP_TOKENS = 100;
const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -0.01, ArrowRight: 0.01 };

/** The distance from the pointer to the middle of the dragged handle, so that a press alone doesn't move the handle. */
let grip = 0;

/** The slider. `edit` is called for every move, `released` at the end of a drag. */
export function tierSlider(
  sizes: MemoryTierSizes,
  edit: (sizes: MemoryTierSizes) => void,
  released: () => void,
): TemplateResult {
  const { idle_tokens: idle, warm_tokens: warm, hot_tokens: hot, compressionEnabled } = memoryTierEffective(sizes);
  const total = sizes.model_context_tokens;
  const positions = { idle_tokens: idle, warm_tokens: idle + warm };
  const set = (boundary: Boundary, tokens: number) =>
    edit(normalizeMemoryTierConfig({ ...sizes, [boundary]: tokens }, boundary));

  const grab = (boundary: Boundary, event: PointerEvent) => {
    // A second finger must not take over the drag.
    if (event.button !== 0 || !event.isPrimary) return;
    const handle = event.currentTarget as HTMLElement;
    event.preventDefault();
    handle.focus();
    handle.setPointerCapture(event.pointerId);
    const { left, width } = scaleOf(handle);
    grip = event.clientX - left - (positions[boundary] / total) * width;
  };
  const drag = (boundary: Boundary, event: PointerEvent) => {
    const handle = event.currentTarget as HTMLElement;
    if (!handle.hasPointerCapture(event.pointerId)) return;
    const { left, width } = scaleOf(handle);
    const share = Math.min(1, Math.max(0, (event.clientX - grip - left) / width));
    const tokens = Math.round((share * total) / DRAG_STEP_TOKENS) * DRAG_STEP_TOKENS;
    set(boundary, boundary === 'idle_tokens' ? tokens : Math.max(DRAG_STEP_TOKENS, tokens - idle));
  };
  const press = (boundary: Boundary, event: KeyboardEvent) => {
    const step = KEY_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    set(boundary, sizes[boundary] + Math.round(total * step));
  };
  const handle = (boundary: Boundary, name: string, tiers: string) =>
    html`<div
      class="tier-handle"
      role="slider"
      tabindex="0"
      aria-label=${name}
      aria-valuemin="0"
      aria-valuemax=${total}
      aria-valuenow=${positions[boundary]}
      aria-valuetext="${tiers}，热区 ${format(hot)}"
      @pointerdown=${(event: PointerEvent) => grab(boundary, event)}
      @pointermove=${(event: PointerEvent) => drag(boundary, event)}
      @lostpointercapture=${released}
      @keydown=${(event: KeyboardEvent) => press(boundary, event)}
    ></div>`;

  return html`<div class="tier-slider" style="--idle: ${(idle / total) * 100}%; --warm: ${(warm / total) * 100}%">
    <div class="tier-scale"></div>
    ${handle('idle_tokens', '空闲与温区分界', `空闲 ${format(idle)}`)}
    ${compressionEnabled ? handle('warm_tokens', '温区与热区分界', `温区 ${format(warm)}`) : nothing}
  </div>`;
}

const scaleOf = (handle: HTMLElement) => handle.parentElement!.getBoundingClientRect();
