/** The models of the open chat provider: those the user has configured, and those that the provider offers. */
import { isLocalAddress } from '../../../common/local-address.ts';
import { offerToResend } from '../../conversation/chat-notices.ts';
import { fetchModelList } from '../../providers/models/model-list.ts';
import { chatModelKey, chatSettingsOf } from '../../providers/models/pairs.ts';
import { tickModel } from '../../providers/models/successor.ts';
import { lastOpenConversation } from '../../state/conversations.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { isComposingKey } from '../../ui/keyboard.ts';
import { draw, html, repeat, type TemplateResult } from '../../ui/template.ts';
import { changeSettings, flushAutoSave } from '../save.ts';
import { alertModelListFailure, askByButton } from './ask-provider.ts';
import { testChatModel } from './connection-tests.ts';
import { openMissingField } from './detail-fields.ts';
import { findProvider } from './kinds.ts';
import { modelsPage } from './navigation.ts';
import { addOfferedModels, forgetKnownModel, removeChatProviderModelById } from './providers.ts';

/**
 * How many of the models on offer are drawn at once. The next ones follow before the user has scrolled to them, or gone
 * there with Tab: thousands of rows would hold up the page whenever it opens or filters them.
 */
const SLICE_ROWS = 100;

/**
 * Wires up the card once for every provider it will show: each handler reads `modelsPage.openId`
 * when it runs, not when it is attached. The filter text and `maxRows` outlive a change of
 * provider, so the caller has to use `forgetFilter` for that. It resets them without drawing, so a
 * `draw` must follow.
 */
export function startChatModels(card: HTMLElement) {
  const typed = card.querySelector<HTMLInputElement>('.cpc-manual-model')!;
  const available = card.querySelector<HTMLElement>('.cpc-available-list')!;
  const fetchButton = card.querySelector<HTMLButtonElement>('.cpc-fetch')!;
  let maxRows = SLICE_ROWS;

  function drawModels() {
    const provider = findProvider('chat', modelsPage.openId);
    if (!provider) return;
    draw(card.querySelector<HTMLElement>('.cpc-configured-list')!, configuredModels(provider));
    draw(available, availableModels(provider, typed.value, maxRows));
  }

  // Resets the slice together with the scroll position; a caller that wants the rows to change has
  // to draw afterwards.
  function startAtTop() {
    maxRows = SLICE_ROWS;
    available.scrollTop = 0;
  }

  // Fewer rows than `maxRows` means that all matches, or just a note, are already drawn. Otherwise
  // a slice is added once at most five visible heights remain, counting the one in view: with a
  // height of 400, at 2000 pixels or less. For 250 matches the limit goes 100, 200, 300, and then
  // the 250 rows end it.
  function drawMore() {
    const { scrollHeight, scrollTop, clientHeight } = available;
    if (available.childElementCount < maxRows || scrollHeight - scrollTop > 5 * clientHeight) return;
    maxRows += SLICE_ROWS;
    drawModels();
  }

  // The same field filters the list and names a model to add. It is emptied first, so that the
  // drawing after the addition isn't filtered by the name just added. Blank input adds nothing and
  // puts the cursor in the field.
  function addTyped() {
    const model = typed.value.trim();
    typed.value = '';
    if (model) addModel(modelsPage.openId, model);
    else typed.focus();
  }

  typed.addEventListener('input', () => {
    startAtTop();
    drawModels();
  });
  available.addEventListener('scroll', drawMore);
  // An Enter that belongs to an input method's composition must not add the unfinished name.
  typed.addEventListener('keydown', (event) => event.key === 'Enter' && !isComposingKey(event) && addTyped());
  card.querySelector('.cpc-add-model')!.addEventListener('click', addTyped);
  fetchButton.addEventListener('click', () => void fetchModels(fetchButton, modelsPage.openId));
  return {
    draw: drawModels,
    forgetFilter() {
      typed.value = '';
      startAtTop();
    },
  };
}

const note = (text: string) => html`<p class="cpc-models-empty">${text}</p>`;

function configuredModels(provider: ProviderProfile): unknown {
  const { id, selectedModels = [] } = provider;
  if (selectedModels.length === 0) return note('还没有已配置模型，从下方可选模型里点「＋」加入。');
  return repeat(
    selectedModels,
    // The next provider may have a model of the same name, whose button must not look busy.
    (model) => chatModelKey({ providerId: id, model }),
    (model) =>
      html`<div class="cpc-configured-row" role="group" aria-label=${model} data-model=${model}>
        <span class="cpc-configured-name" title=${model}>${model}</span>
        <button
          type="button"
          class="btn btn-plain btn-sm cpc-test-model"
          data-cpc-model=${model}
          @click=${({ currentTarget }: Event) => testModel(currentTarget as HTMLButtonElement, provider, model)}
          >检测</button
        >
        <button
          type="button"
          class="btn btn-plain btn-sm cpc-remove-model"
          data-cpc-model=${model}
          title="移除模型（同时从候选清单删除；重新「获取模型」可找回）"
          @click=${() => changeSettings(() => removeChatProviderModelById(id, model))}
          >移除</button
        >
      </div>`,
  );
}

/** The models that the provider offers and that match the filter, `maxRows` of them at most. */
function availableModels(
  { id, models = [], selectedModels = [] }: ProviderProfile,
  filter: string,
  maxRows: number,
): unknown {
  // Configured models are left out here, so a model is never listed in both halves of the card.
  const candidates = models.filter((model) => !selectedModels.includes(model));
  if (candidates.length === 0)
    return note(models.length > 0 ? '所有模型都已加入。' : '还没有候选模型：点「获取模型」拉取，或手动输入添加。');
  // An empty query matches every name. Case and outer spaces don't count: ' GPT ' finds
  // 'my-gpt-x'. Filtering comes before the slice, so a match far down a long list is still found.
  const query = filter.trim().toLowerCase();
  const matches = candidates.filter((model) => model.toLowerCase().includes(query));
  if (matches.length === 0) return note('没有匹配的模型');
  return repeat(
    matches.slice(0, maxRows),
    (model) => model,
    (model) => availableRow(id, model),
  );
}

function availableRow(id: string, model: string): TemplateResult {
  const action = (className: string, title: string, text: string, act: typeof addModel) =>
    html`<button
      type="button"
      class="btn-icon ${className}"
      data-cpc-model=${model}
      title=${title}
      aria-label=${title}
      @click=${() => act(id, model)}
    >
      ${text}
    </button>`;
  // In the first handler, `...model` collects both arguments, id and name, and hides the outer
  // `model`; `forgetKnownModel` thus gets the same pair as `addModel`.
  return html`<div class="cpc-available-row" role="group" aria-label=${model} data-model-name=${model.toLowerCase()}>
    <span class="cpc-available-name" title=${model}>${model}</span>
    ${action('cpc-forget-model', '从候选列表删除', '✕', (...model) => changeSettings(() => forgetKnownModel(...model)))}
    ${action('cpc-enable-model', '加入已配置模型', '＋', addModel)}
  </div>`;
}

/**
 * Adding a model may change which one answers in the last open conversation. The name is read
 * before and after the change, and resending is offered only if it differs. With no model before,
 * there was nothing to replace, so no offer is made.
 */
function addModel(id: string, model: string) {
  const answering = () => chatSettingsOf(lastOpenConversation()).model;
  const before = answering();
  changeSettings(() => tickModel(id, model));
  if (before && answering() !== before) offerToResend(`「${before}」用不了，已换成「${model}」`);
}

const fetchModels = (button: HTMLButtonElement, id: string) =>
  askByButton(button, '⏳ 获取中…', 'chat', id, async ({ baseUrl, apiFormat }) => {
    // Failures are caught here rather than in `askByButton`, whose general alert would not mention
    // typing the name by hand.
    try {
      const models = await fetchModelList(baseUrl, getProviderSecret(id), apiFormat);
      // Has to precede the comparison below, so that an address edited during the request is the
      // one compared. If the provider has been removed meanwhile, the comparison fails too and the
      // list is dropped without a message.
      flushAutoSave();
      // Another address may be that of another service, with other models.
      if (findProvider('chat', id)?.baseUrl !== baseUrl) return;
      // The models are stored even if the user has left the detail; only the returned toast is
      // then withheld. An empty `note` adds nothing to its text.
      const note = changeSettings(() => addOfferedModels(id, models));
      return () => showToast(`已获取 ${models.length} 个模型${note && `。${note}`}`, { kind: 'ok' });
    } catch (error) {
      return () => alertModelListFailure(error, (field) => openMissingField({ kind: 'chat', id }, field));
    }
  });

/**
 * The row's record only supplies the id and the waiting text. The test itself uses the provider
 * that `askByButton` looks up after ending the edit, so it runs with the current settings.
 */
const testModel = (button: HTMLButtonElement, { id, baseUrl }: ProviderProfile, model: string) =>
  // A model on the user's own machine may read for minutes.
  askByButton(button, isLocalAddress(baseUrl) ? '正在读设定…' : '测试中…', 'chat', id, async (provider) => {
    const { title, text } = await testChatModel(provider, model);
    return () => void showCustomAlert(text, title, { plain: true });
  });
