/** The dialog that shares out the model's context among the tiers. */
import { elements } from '../../ui/elements.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import {
  LEAST_CONTEXT_TOKENS,
  loadMemoryTierConfig,
  MEMORY_TIERS_DEFAULT,
  memoryTierEffective,
  memoryTierFormatTokens as format,
  type MemoryTierSizes,
  normalizeMemoryTierConfig,
  saveMemoryTierConfig,
} from '../tiers/config.ts';
import { tierSlider } from './tier-slider.ts';

const MEMORY_CONTEXT_PRESETS = [
  { label: '128k', tokens: 128_000 },
  { label: '200k', tokens: 200_000 },
  { label: '256k', tokens: 256_000 },
  { label: '500k', tokens: 500_000 },
  { label: '1M', tokens: 1_000_000 },
];

const IDLE = html`<span class="tier-mark"><span class="glyph glyph-idle">🆓</span></span>`;
const WARM = html`<span class="tier-mark"><span class="glyph glyph-warm">🌤️</span></span>`;
const HOT = html`<span class="tier-mark"><span class="glyph glyph-hot">🔥</span></span>`;

const body = elements.memoryTierBody!;
/**
 * closeMemoryTierSettings is hoisted, so it can be passed here, but it must not run before draft
 * below has been initialised.
 */
const panel = closablePanel(elements.memoryTierOverlay!, elements.memoryTierClose!, closeMemoryTierSettings);
elements.memoryTierDefaultsBtn!.addEventListener('click', () => setTotal(MEMORY_TIERS_DEFAULT));
elements.memoryTierSaveBtn!.addEventListener('click', () => {
  // Must come first: closing sets draft to null, and save would then store nothing.
  save();
  closeMemoryTierSettings();
});

/** The sizes as the user has set them in the open dialog; null while it is closed. */
let draft: MemoryTierSizes | null = null;
/**
 * Kept apart from the total, since 自定义 may be chosen while the total is still one from the list.
 */
let isCustomTotal = false;
let onSaved = () => {};

/** Opens the dialog. `saved` is called after each change of the stored sizes, also while the dialog is still open. */
export function openMemoryTierSettings(saved: () => void) {
  onSaved = saved;
  draft = loadMemoryTierConfig();
  // Fields may still show what was typed last time.
  draw(body, nothing);
  // Only after draft is set, as edit ignores sizes while it is null. This also decides whether the
  // number field is shown.
  setTotal(draft);
  panel.open();
  body.scrollTop = 0;
}

/**
 * Drops whatever hasn't been saved. With draft at null, events that still arrive from the slider
 * change and store nothing.
 */
export function closeMemoryTierSettings() {
  draft = null;
  panel.close();
}

/**
 * Runs for the save button and at the end of a drag. A drag is therefore stored at once, along
 * with earlier pending changes, while key presses, a new total and the defaults wait for the
 * button.
 */
function save() {
  // The dialog may have been closed during a drag.
  if (!draft) return;
  saveMemoryTierConfig(draft);
  onSaved();
}

/**
 * Draft and drawing change together here, so that the handlers, which close over the sizes they
 * were drawn with, start from the latest ones.
 */
function edit(sizes: MemoryTierSizes) {
  if (!draft) return;
  draft = sizes;
  drawSizes(sizes);
}

function setTotal(sizes: MemoryTierSizes) {
  isCustomTotal = MEMORY_CONTEXT_PRESETS.every(({ tokens }) => tokens !== sizes.model_context_tokens);
  edit(sizes);
}

/** The sizes for another context length: each tier keeps its share. */
function rescaleMemoryTierDraft(sizes: MemoryTierSizes, total: number): MemoryTierSizes {
  // From 1,000,000 to 256,000, idle 200,000 becomes 51,200 and warm 250,000 becomes 64,000. The
  // hot tier isn't scaled, as it is what the other two leave.
  const scaled = (tokens: number) => Math.round((tokens * total) / sizes.model_context_tokens);
  return normalizeMemoryTierConfig({
    model_context_tokens: total,
    idle_tokens: scaled(sizes.idle_tokens),
    warm_tokens: scaled(sizes.warm_tokens),
  });
}

function chooseTotal(sizes: MemoryTierSizes, choice: string) {
  if (choice) return setTotal(rescaleMemoryTierDraft(sizes, Number(choice)));
  // Changes no size. setTotal isn't used, because it would hide the number field again if the
  // total is one from the list.
  isCustomTotal = true;
  drawSizes(sizes);
}

function typeTotal(sizes: MemoryTierSizes, typed: number) {
  const total = Math.floor(typed);
  // An empty field gives NaN, which fails this comparison too. A refused total isn't corrected:
  // the sizes and the typed text stay as they are.
  if (total >= LEAST_CONTEXT_TOKENS) setTotal(rescaleMemoryTierDraft(sizes, total));
}

function drawSizes(sizes: MemoryTierSizes) {
  const total = sizes.model_context_tokens;
  const { idle_tokens, warm_tokens, hot_tokens, compressionEnabled } = memoryTierEffective(sizes);
  // The value is set as a property, because the attribute no longer changes what a field shows
  // once somebody has typed in it.
  const customTotal = html`<input
    type="number"
    class="input"
    min=${LEAST_CONTEXT_TOKENS}
    step="1000"
    inputmode="numeric"
    aria-label="自定义上下文长度"
    .value=${String(total)}
    @change=${({ target }: Event) => typeTotal(sizes, (target as HTMLInputElement).valueAsNumber)}
  />`;
  draw(
    body,
    html`<div class="tier-context">
        <span>模型上下文</span>
        <select
          class="modal-input"
          aria-label="模型上下文长度"
          @change=${({ target }: Event) => chooseTotal(sizes, (target as HTMLSelectElement).value)}
        >
          ${MEMORY_CONTEXT_PRESETS.map(({ label, tokens }) => html`<option value=${tokens}>${label}</option>`)}
          <option value="">自定义</option>
        </select>
        ${isCustomTotal ? customTotal : nothing}
        <span>tokens</span>
      </div>
      ${tierSlider(sizes, edit, save)}
      <div class="tier-ends">
        <span>0</span>
        <span>${format(total)}（模型上下文 ${total.toLocaleString('en-US')} tokens，其余为空闲预留）</span>
      </div>
      <div class="tier-legend">
        <span>${IDLE} 空闲 <strong>${format(idle_tokens)}</strong></span>
        <span class="tier-warm"
          >${WARM} 温区 <strong>${compressionEnabled ? format(warm_tokens) : '已并入热区'}</strong></span
        >
        <span class="tier-hot">${HOT} 热区 <strong>${format(hot_tokens)}</strong></span>
      </div>
      <div class="tier-hints">${compressionEnabled ? nothing : OFF_HINT} ${HINTS}</div>`,
  );
  // Has to follow the drawing, since a value can be selected only once its option exists.
  body.querySelector('select')!.value = isCustomTotal ? '' : String(total);
}

/**
 * This and HINTS don't depend on the sizes, so they are built once and reused by each drawing.
 */
const OFF_HINT = html`<p>
  当前未在「设置 → 能力 → 记忆与检索」打开「记忆日记」：<strong
    >不做记忆压缩，温区不启用，分配的温记忆容量已并入热区</strong
  >。
</p>`;

const HINTS = html`<p>
    ${IDLE} 空闲（左段）：留给模型输出、工具调用结果和召回注入的空间；<strong
      >低于 200k 时，长回复或大工具结果可能撑爆上下文报错</strong
    >。
  </p>
  <p>
    ${WARM} 温区（中段）：整理出的压缩记忆（日记、约定、偏好等摘要），按相关度注入对话；超出的最旧摘要下沉到冷区。温区依赖记忆压缩
    —— <strong>要先在「设置 → 能力 → 记忆与检索」打开「记忆日记」，没打开时温区不启用</strong>，分配的温记忆容量并入热区。
  </p>
  <p>
    ${HOT} 热区（右段）：对话现场的完整原文，<strong>每个对话保留不超过该容量的最近原文</strong
    >；容量随模型上下文等比伸缩。
  </p>`;
