/** The models of one chat provider: those in use, and those that could be. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { callChatAPI } from '../../chat/call-chat.ts';
import { fetchModelList } from '../../chat/models/model-list.ts';
import { chatModelKey, chatProviderToSettings } from '../../chat/models/pairs.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { build, buildButton } from '../../ui/build.ts';
import { isComposingKey } from '../../ui/composing.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { redraw } from '../../ui/redraw.ts';
import { changeSettings } from '../save.ts';
import { askProvider } from './ask-provider.ts';
import { findProvider } from './kinds.ts';
import { modelsPage } from './page.ts';
import { addKnownModels, forgetKnownModel, removeChatProviderModelById, tickModel } from './providers.ts';
import { tellFetchFailure } from './fetch-failure.ts';
import { leadToGap } from './gap-field.ts';

function modelButton(model: string, className: string, text: string, title = ''): HTMLElement {
  const element = buildButton(className, { cpcModel: model }, text);
  if (title) element.title = element.ariaLabel = title;
  return element;
}

function modelName(model: string, className: string): HTMLElement {
  const name = build('span', className, model);
  name.title = model;
  return name;
}

function configuredRow(providerId: string, model: string): HTMLElement {
  const row = build(
    'div',
    'cpc-configured-row',
    modelName(model, 'cpc-configured-name'),
    modelButton(model, 'btn btn-plain btn-sm cpc-test-model', '检测'),
    modelButton(model, 'btn btn-plain btn-sm cpc-remove-model', '移除'),
  );
  (row.lastChild as HTMLElement).title = '移除模型（同时从候选清单删除；重新「获取模型」可找回）';
  // The next provider may have a model of the same name, and that one isn't being tested.
  Object.assign(row.dataset, { model, key: chatModelKey({ providerId, model }) });
  return Object.assign(row, { role: 'group', ariaLabel: model });
}

function availableRow(model: string): HTMLElement {
  const row = build(
    'div',
    'cpc-available-row',
    modelName(model, 'cpc-available-name'),
    modelButton(model, 'btn-icon cpc-forget-model', '✕', '从候选列表删除'),
    modelButton(model, 'btn-icon cpc-enable-model', '＋', '加入已配置模型'),
  );
  Object.assign(row.dataset, { modelName: model.toLowerCase(), key: model });
  return Object.assign(row, { role: 'group', ariaLabel: model });
}

const note = (text: string) => build('p', 'cpc-models-empty', text);

function renderChatProviderModels(card: HTMLElement, { id, models = [], selectedModels = [] }: ProviderProfile) {
  const configured = selectedModels.map((model) => configuredRow(id, model));
  const candidates = models.filter((model) => !selectedModels.includes(model));
  const none =
    selectedModels.length + models.length > 0
      ? '所有模型都已加入。'
      : '还没有候选模型：点「获取模型」拉取，或手动输入添加。';
  const available = [...candidates.map(availableRow), note(candidates.length > 0 ? '没有匹配的模型' : none)];
  redraw(
    card.querySelector('.cpc-configured-list')!,
    ...(configured.length > 0 ? configured : [note('还没有已配置模型，从下方可选模型里点「＋」加入。')]),
  );
  redraw(card.querySelector('.cpc-available-list')!, ...available);
  filterChatProviderModels(card);
}

/** Leaves the candidates that match what is typed. A relay has hundreds, so nothing is built anew for a key. */
function filterChatProviderModels(card: HTMLElement) {
  const query = card.querySelector<HTMLInputElement>('.cpc-manual-model')!.value.trim().toLowerCase();
  let hasMatch = false;
  for (const row of card.querySelectorAll<HTMLElement>('.cpc-available-row')) {
    const matches = row.dataset.modelName!.includes(query);
    row.classList.toggle('hidden', !matches);
    hasMatch ||= matches;
  }
  card.querySelector('.cpc-available-list > .cpc-models-empty')!.classList.toggle('hidden', hasMatch);
}

/** By class of the button that was pressed: what happens to the model that it stands for. */
const ACTIONS: Readonly<Record<string, (id: string, model: string) => void>> = {
  'cpc-enable-model': tickModel,
  'cpc-forget-model': forgetKnownModel,
  'cpc-remove-model': removeChatProviderModelById,
};

export function startChatModels(card: HTMLElement) {
  const typed = card.querySelector<HTMLInputElement>('.cpc-manual-model')!;

  function draw() {
    const provider = findProvider('chat', modelsPage.openId);
    if (provider) renderChatProviderModels(card, provider);
  }

  function addTyped() {
    const model = typed.value.trim();
    typed.value = '';
    if (model) changeSettings(() => tickModel(modelsPage.openId, model));
    else typed.focus();
  }

  typed.addEventListener('input', () => filterChatProviderModels(card));
  typed.addEventListener('keydown', (event) => event.key === 'Enter' && !isComposingKey(event) && addTyped());
  card.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    if (!button) return;
    const model = button.dataset.cpcModel ?? '';
    const act = Object.entries(ACTIONS).find(([className]) => button.classList.contains(className))?.[1];
    if (act && model) changeSettings(() => act(modelsPage.openId, model));
    if (button.matches('.cpc-add-model')) addTyped();
    if (button.matches('.cpc-fetch')) void fetchModels(button, modelsPage.openId);
    if (button.matches('.cpc-test-model')) void testChatModel(button, modelsPage.openId, model);
  });
  return { draw, forgetFilter: () => void (typed.value = '') };
}

const fetchModels = (button: HTMLButtonElement, id: string) =>
  askProvider(button, '⏳ 获取中…', 'chat', id, async ({ baseUrl, apiFormat }) => {
    try {
      const models = await fetchModelList(baseUrl, getProviderSecret(id), apiFormat);
      changeSettings(() => addKnownModels(id, models));
      return () => showToast(`已获取 ${models.length} 个模型`, { kind: 'ok' });
    } catch (error) {
      return () => tellFetchFailure(error, () => leadToGap({ kind: 'chat', id }));
    }
  });

/** One small request, with room for a model that thinks before it answers. */
const testChatModel = (button: HTMLButtonElement, id: string, model: string) =>
  askProvider(button, '测试中…', 'chat', id, async (provider) => {
    if (!provider.baseUrl.trim()) throw new ClientApiError('APP_BAD_URL', '请先填写 API Base URL');
    const messages = [
      { role: 'system' as const, content: '这是连接测试。' },
      { role: 'user' as const, content: '只回复 OK' },
    ];
    const reply = await callChatAPI(
      messages,
      { maxTokens: 256, temperature: 0 },
      chatProviderToSettings(provider, model),
    );
    if (!reply.trim()) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '对话接口返回了空内容');
    return () =>
      void showCustomAlert(`模型「${model}」连接成功，返回：${reply.trim()}`, '对话连接正常', { plain: true });
  });
