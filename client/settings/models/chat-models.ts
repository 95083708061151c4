/** The models of one chat provider: those in use, and those that could be. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { callChatAPI } from '../../chat/call-chat.ts';
import { fetchModelList } from '../../chat/models/model-list.ts';
import { chatProviderToSettings } from '../../chat/models/pairs.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { build, buildButton } from '../../ui/build.ts';
import { isComposingKey } from '../../ui/composing.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { redraw } from '../../ui/redraw.ts';
import { changeSettings, flushAutoSave } from '../auto-save.ts';
import { withSettingsTestButton } from '../test-button.ts';
import { findProvider } from './kinds.ts';
import { modelsPage } from './page.ts';
import { addKnownModels, forgetKnownModel, removeChatProviderModelById, tickModel } from './providers.ts';
import { modelFetchFailureText } from './fetch-failure.ts';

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

function configuredRow(model: string): HTMLElement {
  const row = build(
    'div',
    'cpc-configured-row',
    modelName(model, 'cpc-configured-name'),
    modelButton(model, 'btn btn-plain btn-sm cpc-test-model', '检测'),
    modelButton(model, 'btn btn-plain btn-sm cpc-remove-model', '移除'),
  );
  (row.lastChild as HTMLElement).title = '移除模型（同时从候选清单删除；重新「获取模型」可找回）';
  Object.assign(row.dataset, { model, key: model });
  return row;
}

function availableRow(model: string, isShown: boolean): HTMLElement {
  const row = build(
    'div',
    `cpc-available-row${isShown ? '' : ' hidden'}`,
    modelName(model, 'cpc-available-name'),
    modelButton(model, 'btn-icon cpc-forget-model', '✕', '从候选列表删除'),
    modelButton(model, 'btn-icon cpc-enable-model', '＋', '加入已配置模型'),
  );
  Object.assign(row.dataset, { modelName: model.toLowerCase(), key: model });
  return row;
}

const note = (text: string) => build('p', 'cpc-models-empty', text);

export function renderChatProviderModels(card: HTMLElement, { models = [], selectedModels = [] }: ProviderProfile) {
  const query = card.querySelector<HTMLInputElement>('.cpc-manual-model')!.value.trim().toLowerCase();
  const configured = selectedModels.map(configuredRow);
  const candidates = models.filter((model) => !selectedModels.includes(model));
  const matches = (model: string) => model.toLowerCase().includes(query);
  const available = candidates.map((model) => availableRow(model, matches(model)));
  if (candidates.length === 0) {
    available.push(note(selectedModels.length + models.length > 0 ? '所有模型都已加入。' : '还没有候选模型：点「获取模型」拉取，或手动输入添加。'));
  } else if (!candidates.some(matches)) available.push(note('没有匹配的模型'));
  redraw(
    card.querySelector('.cpc-configured-list')!,
    ...(configured.length > 0 ? configured : [note('还没有已配置模型，从下方可选模型里点「＋」加入。')]),
  );
  redraw(card.querySelector('.cpc-available-list')!, ...available);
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
  }

  typed.addEventListener('input', draw);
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

async function fetchModels(button: HTMLButtonElement, id: string) {
  flushAutoSave();
  const provider = findProvider('chat', id);
  if (!provider) return;
  await withSettingsTestButton(button, '⏳ 获取中…', async () => {
    try {
      const models = await fetchModelList(provider.baseUrl, getProviderSecret(id), provider.apiFormat);
      changeSettings(() => addKnownModels(id, models));
    } catch (error) {
      void showCustomAlert(modelFetchFailureText(error), '获取模型', { plain: true });
    }
  });
}

/** One small request, with room for a model that thinks before it answers. */
async function testChatModel(button: HTMLButtonElement, id: string, model: string) {
  flushAutoSave();
  const provider = findProvider('chat', id);
  if (!provider) return;
  const messages = [
    { role: 'system' as const, content: '这是连接测试。' },
    { role: 'user' as const, content: '只回复 OK' },
  ];
  await withSettingsTestButton(button, '测试中…', async () => {
    if (!provider.baseUrl.trim()) throw new ClientApiError('APP_BAD_URL', '请先填写 API Base URL');
    const reply = await callChatAPI(messages, { maxTokens: 256, temperature: 0 }, chatProviderToSettings(provider, model));
    if (!reply.trim()) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '对话接口返回了空内容');
    void showCustomAlert(`模型「${model}」连接成功，返回：${reply.trim()}`, '对话连接正常', { plain: true });
  });
}
