/** The preferences that say what the chat models are used for: the default, the fallback chain, and images. */
import { cachedModelImageVerdict, visionModelLooksMultimodal } from '../../chat/roleplay/image-verdict.ts';
import { activeChatSettings, chatModelKey, chatModelLabel, chatProviderById } from '../../providers/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import { byId } from '../../ui/elements.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { draw, html, repeat, type TemplateResult } from '../../ui/template.ts';
import { autoSave, changeSettings } from '../save.ts';
import {
  addModelFallback,
  applyModelBinding,
  bindVision,
  chatModelChoices,
  fallbackCandidates,
  isOffered,
  moveModelFallback,
  removeModelFallback,
  shownFallbacks,
  visionChoice,
  visionChoices,
} from './bindings.ts';

export function startModelPreferences() {
  const defaultModel = byId<HTMLSelectElement>('defaultChatModelSelect');
  const vision = byId<HTMLSelectElement>('settingVisionModelPair');
  const addSelect = byId<HTMLSelectElement>('fallbackAddSelect');
  const addButton = byId<HTMLButtonElement>('fallbackAddBtn');

  autoSave(defaultModel, () => applyModelBinding('chat', defaultModel.value));
  autoSave(vision, () => bindVision(vision.value));
  addButton.addEventListener('click', () => changeSettings(() => addModelFallback(addSelect.value)));

  return function drawPreferences() {
    const models = chatModelChoices();
    const none = [{ value: chatModelKey(), label: '尚无可选模型（到「我的模型」添加提供商和模型）' }];
    const chosen = chatModelKey(state.settings.defaultChatModel);
    // If no model is known to chat, none is chosen.
    const choices = isOffered(models, chosen) ? models : [{ value: chosen, label: '未指定' }, ...models];
    fillSelect(defaultModel, models.length > 0 ? choices : none, chosen);
    fillSelect(vision, visionChoices(), visionChoice());
    drawFallbackChain();

    const candidates = fallbackCandidates();
    const first = { value: '', label: candidates.length > 0 ? '添加回退模型…' : '没有可添加的模型' };
    fillSelect(addSelect, [first, ...candidates], '');
    addSelect.disabled = addButton.disabled = candidates.length === 0;
    updateVisionMainModelHint(byId('visionMainModelHint'));
  };
}

function drawFallbackChain() {
  const chain = shownFallbacks().map((pair) => ({
    key: chatModelKey(pair),
    label: chatModelLabel(chatProviderById(pair.providerId), pair.model),
  }));
  byId('fallbackChainFirst').textContent = chain[0]?.label ?? '未设置回退';
  byId('fallbackChainMore').textContent = chain.length > 1 ? `＋${chain.length - 1} 个` : '';
  draw(
    byId('fallbackChainList'),
    chain.length > 0
      ? repeat(
          chain,
          ({ key }) => key,
          ({ key, label }, index) => fallbackRow(key, label, index, chain.length),
        )
      : html`<p class="cpc-models-empty">未设置回退。默认模型失败时将直接报错。</p>`,
  );
}

function fallbackRow(key: string, label: string, index: number, total: number): TemplateResult {
  const action = (className: string, text: string, title: string, act: () => void, isDisabled = false) =>
    html`<button
      type="button"
      class="btn-icon ${className}"
      title=${title}
      aria-label=${title}
      ?disabled=${isDisabled}
      @click=${() => changeSettings(act)}
    >
      ${text}
    </button>`;
  return html`<div class="fbc-row" role="group" aria-label=${label} data-key=${key}>
    <span class="fbc-order">${index + 1}</span>
    <span class="fbc-copy">${label}</span>
    ${action('fbc-up', '↑', '上移', () => moveModelFallback(key, -1), index === 0)}
    ${action('fbc-down', '↓', '下移', () => moveModelFallback(key, 1), index === total - 1)}
    ${action('fbc-remove', '✕', '从回退链移除', () => removeModelFallback(key))}
  </div>`;
}

/** Advises against a second model for images if the default one understands them. */
function updateVisionMainModelHint(hint: HTMLElement) {
  const { model } = activeChatSettings();
  const seesImages = cachedModelImageVerdict() === true || visionModelLooksMultimodal(model);
  hint.classList.toggle('set-note-warn', seesImages);
  hint.textContent = seesImages
    ? `当前默认模型「${model || '默认模型'}」本来就支持查看图片，建议不用图片转述。`
    : '主模型本来就支持查看图片时，建议不用图片转述；纯文本模型才需要接一个视觉模型。';
}
