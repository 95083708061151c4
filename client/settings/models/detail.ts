/**
 * The detail of the open provider. Each kind has its form in the page; the forms stay, and show
 * one provider after the other. An edit goes into the provider for which it was typed.
 */
import { fetchModelList } from '../../chat/models/model-list.ts';
import { providerName } from '../../chat/models/pairs.ts';
import { MIMO_VOICE_CLONE, MIMO_VOICE_DESIGN } from '../../chat/speech/output-settings.ts';
import { speech } from '../../chat/services.ts';
import { CHAT_API_FORMATS, chatFormatOf, DEFAULT_CHAT_FORMAT } from '../../state/config/formats.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { showCustomAlert, showCustomConfirm, showToast } from '../../ui/dialogs.ts';
import { changeSettings, endEditing, savesItself, show } from '../save.ts';
import { freeTestButton } from '../test-button.ts';
import { askProvider } from './ask-provider.ts';
import { startChatModels } from './chat-models.ts';
import { DETAIL_FIELDS, editMember, memberText, type DetailField } from './detail-fields.ts';
import { tellFetchFailure } from './fetch-failure.ts';
import { leadToGap } from './gap-field.ts';
import { findProvider, kindRow, KINDS, templateOf, type ModelKind } from './kinds.ts';
import { backFromModelDetail, modelsPage } from './page.ts';
import { isInUse, renderProviderHead } from './provider-list.ts';
import { removeProvider } from './providers.ts';
import { TRY_SERVICE } from './try-service.ts';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const byId = (id: string) => document.getElementById(id)!;

/** Text fields show as a hint what they take when they are left empty. */
function placeholderOf(kind: ModelKind, provider: ProviderProfile): string {
  if (kind !== 'chat') return templateOf(kind, provider)?.baseUrl ?? '';
  return CHAT_API_FORMATS[chatFormatOf(provider.apiFormat)].defaultBaseUrl;
}

/** A model that the list doesn't know is one more choice, so that looking at it changes nothing. */
function offer(control: Control, text: string) {
  if (!(control instanceof HTMLSelectElement)) return;
  control.querySelector('[data-own]')?.remove();
  if (!text || [...control.options].some(({ value }) => value === text)) return;
  const own = new Option(text, text);
  own.dataset.own = '';
  control.prepend(own);
}

export function startProviderDetails() {
  const pane = byId('modelPaneDetail');
  const forms = new Map(
    KINDS.map((kind) => [kind, pane.querySelector<HTMLElement>(`.model-detail[data-kind="${kind}"]`)!]),
  );
  const chatModels = startChatModels(forms.get('chat')!);
  /** The provider in the form. It was perhaps deleted meanwhile. */
  let shownId = '';

  const controlOf = (kind: ModelKind, { control }: DetailField) => forms.get(kind)!.querySelector<Control>(control)!;
  const open = () => findProvider(modelsPage.kind, modelsPage.openId);

  for (const kind of KINDS) {
    for (const field of DETAIL_FIELDS[kind]) {
      const control = controlOf(kind, field);
      savesItself(control, () => editMember(kind, shownId, field.member, control.value.trim()));
    }
  }

  function fill(kind: ModelKind, provider: ProviderProfile) {
    const form = forms.get(kind)!;
    for (const field of DETAIL_FIELDS[kind]) {
      if (field.template && field.template !== provider.apiFormat) continue;
      const control = controlOf(kind, field);
      const text = memberText(kind, provider, field.member);
      offer(control, text);
      show(control, text);
      if (field.member === 'baseUrl' && 'placeholder' in control)
        control.placeholder = placeholderOf(kind, provider) || control.placeholder;
    }
    for (const group of form.querySelectorAll<HTMLElement>('[data-template]')) {
      group.classList.toggle('hidden', group.dataset.template !== provider.apiFormat);
    }
    form.querySelector('.model-detail-head > span')!.textContent = providerName(provider);
    const badge = form.querySelector('.model-default');
    if (badge) badge.textContent = isInUse(kind, provider) ? '✓ 当前默认' : '';
    if (kind === 'chat') chatModels.draw();
    if (kind === 'tts') drawSpeechOutput(provider);
    if (kind === 'asr') byId('asrProtocolHint').textContent = templateOf(kind, provider)?.hint ?? '';
  }

  function draw() {
    const provider = open();
    const { kind } = modelsPage;
    if ((provider?.id ?? '') !== shownId) {
      const isGone = modelsPage.openId === shownId;
      if (isGone && pane.querySelector(':is(input, select, textarea):focus'))
        showToast('这个提供商已在别处删除', { kind: 'warn' });
      endEditing();
      shownId = provider?.id ?? '';
      // What was found and looked for belongs to the provider before.
      byId('asrProviderTestStatus').textContent = '';
      for (const button of pane.querySelectorAll('[data-busy]')) freeTestButton(button);
      chatModels.forgetFilter();
    }
    byId('modelDetailPlaceholder').classList.toggle('hidden', Boolean(provider));
    for (const [of, form] of forms) form.classList.toggle('hidden', !provider || of !== kind);
    for (const part of ['modelProviderHead', 'modelDangerZone']) byId(part).classList.toggle('hidden', !provider);
    byId('modelSpeechPlayback').classList.toggle('hidden', !provider || kind !== 'tts');
    if (!provider) return;
    renderProviderHead(byId('modelProviderHead'), kind, provider);
    fill(kind, provider);
  }

  pane.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const provider = open();
    const { kind } = modelsPage;
    if (!button || !provider) return;
    if (button.matches('[data-model-back]')) backFromModelDetail();
    if (button.matches('.cpc-delete')) void askToDelete(kind, provider.id);
    if (button.matches('[data-model-test]') && kind !== 'chat') void tryService(button, kind, provider.id);
    if (button.matches('[data-model-fetch]')) void fetchModels(button, kind, provider.id);
  });

  const tryService = (button: HTMLButtonElement, kind: Exclude<ModelKind, 'chat'>, id: string) =>
    askProvider(button, '测试中…', kind, id, async (provider) => {
      const { ok, title, text } = await TRY_SERVICE[kind](provider);
      if (title) return () => void showCustomAlert(text, title, { plain: true });
      return () => {
        const status = byId('asrProviderTestStatus');
        status.textContent = text;
        status.className = `model-test-status ${ok ? 'text-ok' : 'text-danger'}`;
      };
    });
  return draw;
}

function drawSpeechOutput(provider: ProviderProfile) {
  const template = templateOf('tts', provider);
  byId('ttsBaseUrlRow').classList.toggle('hidden', !template?.editableBaseUrl);
  byId('ttsProtocolHint').textContent = template?.hint ?? '';
  updateMimoTtsModelUI(provider.model);
}

/** Each of the three models gets its voice in another way. */
function updateMimoTtsModelUI(model: string) {
  const fields = { [MIMO_VOICE_DESIGN]: 'mimoTtsVoiceDesignFields', [MIMO_VOICE_CLONE]: 'mimoTtsVoiceCloneFields' }[
    model
  ];
  for (const id of ['mimoTtsVoiceFields', 'mimoTtsVoiceDesignFields', 'mimoTtsVoiceCloneFields']) {
    byId(id).classList.toggle('hidden', id !== (fields ?? 'mimoTtsVoiceFields'));
  }
  if (model === MIMO_VOICE_CLONE) void speech.current?.ensureBuiltinMimoCloneSample();
}

/** Also from the list. Meanwhile everything may have changed. */
export async function askToDelete(kind: ModelKind, id: string) {
  const name = providerName(findProvider(kind, id));
  const question = `删除${kind === 'chat' ? '提供商' : ''}「${name}」？\n\n${kindRow(kind).deletionNote}`;
  if (await showCustomConfirm(question, '确认', { plain: true })) changeSettings(() => removeProvider(kind, id));
}

const fetchModels = (button: HTMLButtonElement, kind: ModelKind, id: string) =>
  askProvider(button, '⏳ 获取中…', kind, id, async ({ baseUrl }) => {
    try {
      const models = await fetchModelList(baseUrl, getProviderSecret(id), DEFAULT_CHAT_FORMAT);
      const current = findProvider(kind, id);
      if (current) changeSettings(() => void (current.model ||= models[0]!));
      const more = models.length > 30 ? `\n… 共 ${models.length} 个` : '';
      return () =>
        void showCustomAlert(`可用模型（前 30 个）：\n${models.slice(0, 30).join('\n')}${more}`, '获取模型', {
          plain: true,
        });
    } catch (error) {
      return () => tellFetchFailure(error, () => leadToGap({ kind, id }), '拉不到列表也可以直接手动填模型名。');
    }
  });
