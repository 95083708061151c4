/** The overview of the models page: one card for each kind, with the provider in use and a picker to change it. */
import { type Gap, gapAction, gapMark, type ProviderRef } from '../../base/gap.ts';
import { chatModelKey, chatModelLabel, chatProviderById, providerName } from '../../providers/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { togglePopup } from '../../ui/popup.ts';
import { draw, html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import { changeSettings } from '../save.ts';
import {
  addModelFallback,
  applyModelBinding,
  chatModelChoices,
  type Choice,
  countProviders,
  currentGap,
  type CurrentProvider,
  describeModelOverview,
  embeddingChoiceNote,
  fallbackCandidates,
  followChat,
  modelBindingCurrentId,
  modelCurrentProvider,
  providerLabel,
  removeModelFallback,
  shownFallbacks,
} from './bindings.ts';
import { openMissingField } from './detail-fields.ts';
import { kindRow, KINDS, type ModelKind, modelProviderList } from './kinds.ts';

/** The only option of a picker when there is nothing to choose from. */
const NOTHING: Choice = { value: '', label: '未启用' };

/**
 * Adds one click listener to the box itself, so it keeps working for pickers that
 * `renderModelOverview` draws later. Call it once for each box: a second call would apply each
 * choice twice.
 */
export function startModelOverview(box: HTMLElement) {
  onPicked(box, (kind, value) => {
    // The kind comes back as plain text from the picker's data attribute. Apart from 'fallback',
    // each picker here gets its kind from `card`, which makes the cast hold. An empty value is
    // passed on as a choice for a kind, but is ignored for a fallback, where there is nothing to
    // add.
    if (kind !== 'fallback') changeSettings(() => applyModelBinding(kind as ModelKind, value));
    else if (value) changeSettings(() => addModelFallback(value));
  });
}

/**
 * Builds all cards from the settings as they are at the time of the call. Picking something
 * changes the settings but draws nothing here, so the caller has to render again to show it.
 */
export function renderModelOverview(box: HTMLElement) {
  const summary = countProviders() === 0 ? `0 个提供商 · 0 / ${KINDS.length} 类已配置` : describeModelOverview();
  draw(
    box,
    html`<div class="mo-overview-head">
        <span class="mo-overview-title">当前使用</span><span class="mo-overview-meta">${summary}</span>
      </div>
      <div class="mo-grid">${chatCard()}${KINDS.filter((kind) => kind !== 'chat').map(kindCard)}</div>`,
  );
}

/**
 * What differs between the chat card and the others; `card` derives the mark, the buttons and the
 * picker from it.
 */
interface CardContent {
  current: CurrentProvider | null;
  /** The status while no provider is in use; empty when there is none to choose. */
  status: string;
  /**
   * The large line of the card, left out when empty.
   */
  model: string;
  sub: string;
  /**
   * Needs at least one entry, or the picker's button has no text; hence `NOTHING` for an empty
   * list.
   */
  choices: readonly Choice[];
  /** Whether she can't do without such a provider, and there is none. */
  isMissing?: boolean;
  more?: TemplateResult;
}

/**
 * Lays out one card. The picker's marked option is read from the binding, not from `current`, so
 * the two can differ.
 */
function card(kind: ModelKind, { current, status, model, sub, choices, isMissing, more }: CardContent): TemplateResult {
  const { name } = kindRow(kind);
  const gap = current && currentGap(current);
  // A gap outranks the configured mark, and `status` counts only without a provider. An empty
  // status draws no mark at all.
  const mark = gap ? gapMark(gap) : current ? '已配置' : status;
  const picker = modelPicker({
    kind,
    label: `切换${name}${kind === 'chat' ? '模型' : ''}`,
    choices,
    chosen: modelBindingCurrentId(kind),
  });
  // Spreading the name takes its first whole character, even one made of two UTF-16 units. The gap
  // button uses `current.kind` rather than `kind`, because a card can run on a provider of another
  // kind, whose detail is the one to open.
  return html`<div class="mo-card ${kind === 'chat' ? 'mo-card-wide' : ''}">
    <div class="mo-card-head">
      <span class="mo-kind-dot">${[...name][0]}</span><span class="mo-kind-label">${name}</span>
      ${mark ? html`<span class="mo-status ${current && !gap ? '' : 'is-empty'}">${mark}</span>` : nothing}
    </div>
    <div class="mo-card-body">
      <div class="mo-main">
        ${model ? html`<div class="mo-model">${model}</div>` : nothing}
        <div class="mo-sub">${sub}</div>
        ${gap ? gapButton({ kind: current.kind, id: current.provider.id }, gap, providerName(current.provider)) : nothing}
        ${isMissing ? gapButton({ kind, id: '' }, 'key', name) : nothing}
      </div>
      <div class="mo-control">${picker}</div>
    </div>
    ${more}
  </div>`;
}

/**
 * The place is both what the action text is made for and what opens on a click; an empty id stands
 * for no particular provider.
 */
function gapButton(place: ProviderRef, gap: Gap, name: string): TemplateResult {
  const action = gapAction(gap, place);
  return html`<button
    type="button"
    class="btn btn-soft btn-sm mo-gap"
    aria-label="${action}：${name}"
    @click=${() => openMissingField(place)}
  >
    ${action}
  </button>`;
}

function chatCard(): TemplateResult {
  const choices = chatModelChoices();
  const { defaultChatModel } = state.settings;
  // A default model that is no longer among the choices counts as not chosen: the card then shows
  // no provider, while the setting itself stays untouched.
  const isOffered = choices.some(({ value }) => value === chatModelKey(defaultChatModel));
  const current = isOffered ? modelCurrentProvider('chat') : null;
  // `isMissing` looks at the providers, not the choices. With a provider but no models to choose
  // from, the card has neither a status nor a button for a missing provider.
  return card('chat', {
    current,
    status: choices.length > 0 ? '未指定' : '',
    model: current?.model ?? '',
    sub: current ? describeChat(current.provider) : '先到「我的模型」添加一家对话服务',
    choices: choices.length > 0 ? choices : [NOTHING],
    isMissing: modelProviderList('chat').length === 0,
    more: fallbackRow(),
  });
}

const describeChat = (provider: ProviderProfile) =>
  `${providerName(provider)} · ${kindRow('chat').protocolName(provider)} · ${provider.selectedModels?.length ?? 0} 个可用模型`;

/** The fallback models, in the order in which they are tried when the default one fails. */
function fallbackRow(): TemplateResult {
  const fallbacks = shownFallbacks();
  const candidates = fallbackCandidates();
  // Has no `chosen`, so no option is marked and the button keeps its fixed text. It is built only
  // when there are candidates.
  const picker = () =>
    modelPicker({ kind: 'fallback', label: '添加回退模型', choices: candidates, text: '＋ 添加回退', isSmall: true });
  // Chips are keyed by their model pair, and removal uses that key instead of the position, so it
  // hits the right entry even if the order has changed. The number shown is the index plus one.
  return html`<div class="mo-fallback">
    <span class="mo-fb-label">失败回退</span>
    ${repeat(fallbacks, chatModelKey, (pair, index) => {
      const label = chatModelLabel(chatProviderById(pair.providerId), pair.model);
      const key = chatModelKey(pair);
      const remove = () => changeSettings(() => removeModelFallback(key));
      return html`<span class="mo-fb-chip" role="group" aria-label=${label}>
        <span class="mo-fb-num">${index + 1}</span><span class="mo-fb-name" title=${label}>${label}</span>
        <button
          type="button"
          class="mo-fb-x"
          aria-label="移除回退模型"
          data-mo-fallback-remove=${key}
          @click=${remove}
        >
          ×
        </button>
      </span>`;
    })}
    ${fallbacks.length === 0 ? html`<span class="mo-fb-empty">未设置，默认模型失败时不会自动切换</span>` : nothing}
    ${candidates.length > 0 ? picker() : nothing}
  </div>`;
}

function kindCard(kind: ModelKind): TemplateResult {
  const { noneLabel, protocolName } = kindRow(kind);
  // The values here are provider ids, unlike the chat card's, which are model keys.
  const providers = modelProviderList(kind).map((provider) => ({ value: provider.id, label: providerLabel(provider) }));
  const offered = kind === 'embedding' || kind === 'rerank' ? [...providers, ...followChat()] : providers;
  // Taken before the none option is added, since that option alone would leave nothing to choose.
  const hasChoice = offered.length > 0;
  const current = modelCurrentProvider(kind);
  const name = current && providerName(current.provider);
  // False for kinds other than embedding; spreading a false or empty note below adds no `more`.
  const note = kind === 'embedding' && embeddingChoiceNote(modelBindingCurrentId(kind));
  // A provider without a model name shows its own name instead. With a `noneLabel` and two offered
  // providers, the picker lists three options, the first with an empty value.
  return card(kind, {
    current,
    status: hasChoice ? '未启用' : '',
    model: current ? current.model || name! : hasChoice ? '未启用' : '',
    sub: current
      ? `${name} · ${current.kind !== kind ? '对话模型 · 不建议' : protocolName(current.provider)}`
      : hasChoice
        ? '选择要使用的提供商'
        : '去「我的模型」添加',
    choices: !hasChoice ? [NOTHING] : noneLabel ? [{ value: '', label: noneLabel }, ...offered] : offered,
    ...(note && { more: html`<p class="mo-note">${note}</p>` }),
  });
}

/** A button that shows what is chosen, with a list of the choices. */
interface Picker {
  /** The id of the picker, which `onPicked` gets with the choice. */
  kind: string;
  label: string;
  /**
   * Choices of one group must stand together: groups A, A, B give two headings, but A, B, A give
   * three.
   */
  choices: readonly Choice[];
  /** The value that is marked as chosen; none for a list of things to add. */
  chosen?: string;
  /** The button's text in place of the chosen option's label. */
  text?: string;
  isSmall?: boolean;
}

function modelPicker({ kind, label, choices, chosen, text, isSmall }: Picker): TemplateResult {
  // Fixed text wins, then the chosen option, then the first one. If `chosen` matches nothing, the
  // button shows the first label although no option is marked.
  const current = text ?? (choices.find(({ value }) => value === chosen) ?? choices[0])?.label ?? '';
  return html`<div class="mo-picker ${isSmall ? 'mo-picker-fb' : ''}" data-mo-picker=${kind}>
    <button
      type="button"
      class="mo-picker-btn ${isSmall ? 'mo-picker-btn-sm' : ''}"
      aria-haspopup="listbox"
      aria-expanded="false"
      aria-label="${label}：${current}"
    >
      <span class="mo-picker-value">${current}</span>
      ${isSmall ? nothing : html`<span class="mo-picker-chev">${icon('chev-d')}</span>`}
    </button>
    <div class="mo-picker-menu hidden" role="listbox" aria-label=${label} popover="manual">
      ${choices.map((choice, at) => [
        choice.group && choice.group !== choices[at - 1]?.group
          ? html`<div class="mo-picker-group-label">${choice.group}</div>`
          : nothing,
        option(choice, choice.value === chosen),
      ])}
    </div>
  </div>`;
}

/**
 * Options stay out of the Tab order. `data-mo-value` is what `onPicked` reads back.
 */
const option = ({ value, label }: Choice, isChosen: boolean) =>
  html`<button
    type="button"
    role="option"
    tabindex="-1"
    class="mo-picker-option ${isChosen ? 'is-selected' : ''}"
    data-mo-value=${value}
    aria-selected=${isChosen}
  >
    <span class="mo-picker-option-label">${label}</span>
    ${isChosen ? html`<span class="mo-picker-check">✓</span>` : nothing}
  </button>`;

/** Handles clicks on the pickers in a box. `picked` is called with each choice. */
function onPicked(box: HTMLElement, picked: (kind: string, value: string) => void) {
  box.addEventListener('click', ({ target }) => {
    // The click may land on a span inside a button, so the search goes upwards from there.
    const pressed = target as Element;
    const picker = pressed.closest<HTMLElement>('.mo-picker');
    const button = pressed.closest<HTMLElement>('.mo-picker-btn');
    const option = pressed.closest<HTMLElement>('.mo-picker-option');
    // Button and menu are siblings, so one click meets at most one of these two conditions. The
    // menu is looked up within its own picker, as the box holds several.
    if (picker && button) togglePopup(picker.querySelector<HTMLElement>('.mo-picker-menu')!, button, { gap: 5 });
    if (picker && option) picked(picker.dataset.moPicker!, option.dataset.moValue!);
  });
}
