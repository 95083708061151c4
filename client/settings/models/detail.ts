/**
 * The detail of the open provider. Each kind has one form in the page's markup, which shows one
 * provider after the other. An edit is saved in the provider that was shown when it was typed.
 */
import { isMessageWaiting, offerToResend } from '../../conversation/chat-notices.ts';
import { fetchModelList, fetchOfferedModels } from '../../providers/models/model-list.ts';
import { chatSettingsOf, providerName } from '../../providers/models/pairs.ts';
import { speechEndNote } from '../../providers/speech/compatible.ts';
import { cloneSample, MIMO_VOICE_CLONE, MIMO_VOICE_DESIGN } from '../../providers/speech/output-settings.ts';
import { CHAT_API_FORMATS, chatFormatOf, DEFAULT_CHAT_FORMAT } from '../../state/config/formats.ts';
import { lastOpenConversation } from '../../state/conversations.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { freeTestButton } from '../../ui/busy.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { draw } from '../../ui/template.ts';
import { autoSave, changeSettings, flushAutoSave, leaveRecord, show } from '../save.ts';
import { alertModelListFailure, askByButton } from './ask-provider.ts';
import { startChatModels } from './chat-models.ts';
import { TEST_CONNECTION } from './connection-tests.ts';
import { DETAIL_FIELDS, openMissingField } from './detail-fields.ts';
import { findProvider, kindRow, KINDS, type ModelKind, templateOf } from './kinds.ts';
import { backFromModelDetail, modelsPage } from './navigation.ts';
import { askToDelete, isInUse, providerHead } from './provider-list.ts';
import { editMember, memberText, takeOfferedModel } from './providers.ts';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
/**
 * Each kind must have its form in the markup, since callers use the result without checking for
 * null.
 */
const formOf = (kind: ModelKind) => byId('modelPaneDetail').querySelector<HTMLElement>(`[data-kind="${kind}"]`)!;

/**
 * Wires up the forms of all kinds and returns the function that draws the open provider. Call it
 * once, as a second call would add every listener again. The listeners and the drawing share
 * `shownId`: a listener reads it when it fires, so the same form can serve one provider after the
 * other.
 */
export function startProviderDetails() {
  const pane = byId('modelPaneDetail');
  const chatModels = startChatModels(formOf('chat'));
  /** The provider in the form. Another device may have deleted it. */
  let shownId = '';

  for (const kind of KINDS) {
    const form = formOf(kind);
    // Fields of every template are wired here, even those that the provider shown at the moment
    // doesn't use. The filter by template is applied when the form is filled.
    for (const { control, member } of DETAIL_FIELDS[kind]) {
      const field = form.querySelector<Control>(control)!;
      autoSave(field, () => {
        editMember(kind, shownId, member, field.value.trim());
        // A new name can't mend a refused request, so only the other chat fields, address and key,
        // lead to an offer.
        if (kind === 'chat' && member !== 'name') void offerOnceMended(shownId);
      });
    }
    form.querySelector('[data-model-back]')!.addEventListener('click', backFromModelDetail);
    // Either button may be absent from a form, hence the optional calls below.
    const [testButton, fetchButton] = ['[data-model-test]', '[data-model-fetch]'].map((name) =>
      form.querySelector<HTMLButtonElement>(name),
    );
    if (kind !== 'chat') testButton?.addEventListener('click', () => void testConnection(testButton, kind, shownId));
    fetchButton?.addEventListener('click', () => void fetchModels(fetchButton, kind, shownId));
  }
  // One delete button serves all kinds, so the kind is read at the click.
  pane.querySelector('.cpc-delete')!.addEventListener('click', () => void askToDelete(modelsPage.kind, shownId));

  function showAnother(id: string) {
    // The page still points to the provider in the form, yet `drawDetail` found another id: the
    // provider is gone. With `a` shown and `a` deleted elsewhere, `openId` is still `a`. Had the
    // user opened `b`, it would be `b`, and no notice is due.
    const isDeleted = modelsPage.openId === shownId;
    if (isDeleted && pane.querySelector(':is(input, select, textarea):focus'))
      showToast('这个提供商已在别处删除', { kind: 'warn' });
    // Has to come before `shownId` changes. The save handlers read that id when they run, so an
    // edit saved at this point still goes to the provider for which it was typed.
    leaveRecord(...pane.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('.input:not(select)'));
    shownId = id;
    // The status line, the busy buttons and the model filter belong to the provider that was left,
    // and would otherwise seem to speak of the new one.
    byId('asrProviderTestStatus').textContent = '';
    for (const button of pane.querySelectorAll('[data-busy]')) freeTestButton(button);
    chatModels.forgetFilter();
  }

  // Brings the whole pane in line with `modelsPage` and the stored provider. It can run at any
  // time: `showAnother` acts only when the id differs from the one shown last.
  return function drawDetail() {
    const { kind, openId } = modelsPage;
    const provider = findProvider(kind, openId);
    const id = provider?.id ?? '';
    if (id !== shownId) showAnother(id);
    byId('modelDetailPlaceholder').classList.toggle('hidden', provider !== null);
    for (const each of KINDS) formOf(each).classList.toggle('hidden', !provider || each !== kind);
    for (const part of ['modelProviderHead', 'modelDangerZone']) byId(part).classList.toggle('hidden', !provider);
    byId('modelSpeechPlayback').classList.toggle('hidden', !provider || kind !== 'tts');
    // Without a provider only the placeholder is left in sight, and there is nothing to fill in.
    if (!provider) return;
    draw(byId('modelProviderHead'), providerHead(kind, provider));
    fillForm(kind, provider);
    if (kind === 'chat') chatModels.draw();
    if (kind === 'tts') drawSpeechOutput(provider);
    if (kind === 'asr') byId('asrProtocolHint').textContent = templateOf(kind, provider)?.hint ?? '';
  };
}

function fillForm(kind: ModelKind, provider: ProviderProfile) {
  const form = formOf(kind);
  for (const { control, member, template } of DETAIL_FIELDS[kind]) {
    // Several fields can show the same member. The model of speech output, for example, has one
    // field for each template, and only that of the provider's format may be filled.
    if (template && template !== provider.apiFormat) continue;
    const field = form.querySelector<Control>(control)!;
    const text = memberText(kind, provider, member);
    // Must precede `show`, because a select can't take a value for which it has no option.
    if (field instanceof HTMLSelectElement) addMissingOption(field, text);
    show(field, text);
    if (member === 'baseUrl' && 'placeholder' in field)
      field.placeholder = defaultBaseUrl(kind, provider) || field.placeholder;
  }
  for (const group of form.querySelectorAll<HTMLElement>('[data-template]'))
    group.classList.toggle('hidden', group.dataset.template !== provider.apiFormat);
  form.querySelector('.model-detail-head > span')!.textContent = providerName(provider);
  const badge = form.querySelector('.model-default');
  // Not every form has this badge. An empty text removes the mark from a provider that is no
  // longer the default.
  if (badge) badge.textContent = isInUse(kind, provider) ? '✓ 当前默认' : '';
}

/** Adds an option for a model that the markup doesn't list. Otherwise the select would show, and save, another one. */
function addMissingOption(select: HTMLSelectElement, text: string) {
  // The option added for the provider shown before goes first, even if none is needed now.
  // Otherwise the models of other providers would pile up in the list.
  select.querySelector('[data-own]')?.remove();
  if (!text || [...select.options].some(({ value }) => value === text)) return;
  const own = new Option(text, text);
  own.dataset.own = '';
  select.prepend(own);
}

/**
 * The address used when the field is left empty, shown as its placeholder. For chat it follows
 * from the API format, for the other kinds from the template. An empty string means that there is
 * none.
 */
function defaultBaseUrl(kind: ModelKind, provider: ProviderProfile): string {
  if (kind !== 'chat') return templateOf(kind, provider)?.baseUrl ?? '';
  return CHAT_API_FORMATS[chatFormatOf(provider.apiFormat)].defaultBaseUrl;
}

function drawSpeechOutput(provider: ProviderProfile) {
  const template = templateOf('tts', provider);
  byId('ttsBaseUrlRow').classList.toggle('hidden', !template?.editableBaseUrl);
  // What is known about this particular address takes precedence over the template's general hint.
  byId('ttsProtocolHint').textContent = speechEndNote(provider.baseUrl) || (template?.hint ?? '');
  updateMimoTtsModelUI(provider.model);
}

/** Shows the voice field of the chosen model. Each of the three models takes its voice from another field. */
function updateMimoTtsModelUI(model: string) {
  // A model that isn't in this table, an empty one included, gives undefined and so leads to the
  // plain voice field.
  const fields = { [MIMO_VOICE_DESIGN]: 'mimoTtsVoiceDesignFields', [MIMO_VOICE_CLONE]: 'mimoTtsVoiceCloneFields' }[
    model
  ];
  for (const id of ['mimoTtsVoiceFields', 'mimoTtsVoiceDesignFields', 'mimoTtsVoiceCloneFields'])
    byId(id).classList.toggle('hidden', id !== (fields ?? 'mimoTtsVoiceFields'));
  // The built-in sample is asked for only once the cloning model is chosen.
  if (model === MIMO_VOICE_CLONE) void cloneSample.current?.ensureBuiltinMimoCloneSample();
}

/** How often a chat provider was changed. Only the last change may lead to an offer. */
let changes = 0;

/**
 * Call this when the address or the key of a chat provider has changed. If a message waits for an answer from there, and
 * the service now takes the key, the user can send it again.
 */
async function offerOnceMended(id: string) {
  // The number is taken before the wait and compared after it. If the key is edited twice in a
  // row, the first call holds 1 while `changes` is already 2, so its late answer is dropped.
  const change = ++changes;
  const provider = findProvider('chat', id);
  if (!provider || kindRow('chat').gap(provider) || !isMessageWaiting()) return;
  // The waiting message belongs to the conversation opened last. Mending a provider which that
  // conversation doesn't use wouldn't help it.
  if (chatSettingsOf(lastOpenConversation()).providerId !== id) return;
  // The list serves only to find out whether the service answers with this address and key. Its
  // content is discarded, and a failure stays silent, as the user may still be typing.
  const isTaken = await fetchModelList(provider.baseUrl, getProviderSecret(id), provider.apiFormat).then(
    () => true,
    () => false,
  );
  // Checked after the wait, during which the user may have opened another provider or left the
  // page.
  const isInSight = modelsPage.openId === id && formOf('chat').checkVisibility();
  if (isTaken && change === changes && isInSight && isMessageWaiting())
    offerToResend(`已更新「${providerName(provider)}」`);
}

const testConnection = (button: HTMLButtonElement, kind: Exclude<ModelKind, 'chat'>, id: string) =>
  askByButton(button, '测试中…', kind, id, async (provider) => {
    const { ok, title, text } = await TEST_CONNECTION[kind](provider);
    // An outcome is returned as a function that shows it, and isn't shown from here. Of the tests
    // in the table, only that of speech input returns no title, which is why the other branch can
    // write to its status line.
    if (title) return () => void showCustomAlert(text, title, { plain: true });
    return () => {
      const status = byId('asrProviderTestStatus');
      status.textContent = text;
      status.className = `model-test-status ${ok ? 'text-ok' : 'text-danger'}`;
      status.scrollIntoView({ block: 'nearest' });
    };
  });

const fetchModels = (button: HTMLButtonElement, kind: ModelKind, id: string) =>
  askByButton(button, '⏳ 获取中…', kind, id, async ({ baseUrl }) => {
    try {
      const offered = await fetchOfferedModels(baseUrl, getProviderSecret(id), DEFAULT_CHAT_FORMAT);
      const models = offered.map(({ name }) => name);
      // An address typed during the request may not be saved yet. Without this the comparison
      // below would see the old one and take the models of the wrong service.
      flushAutoSave();
      // Another address may be that of another service, with other models.
      if (findProvider(kind, id)?.baseUrl !== baseUrl) return;
      const note = changeSettings(() => takeOfferedModel(kind, id, offered));
      // With 45 models the text lists 30 names and ends with “… 共 45 个”. Up to 30 there is no such
      // line.
      const more = models.length > 30 ? `\n… 共 ${models.length} 个` : '';
      const list = `可用模型（前 30 个）：\n${models.slice(0, 30).join('\n')}${more}`;
      return () => void showCustomAlert(note ? `${note}\n\n${list}` : list, '获取模型', { plain: true });
    } catch (error) {
      return () =>
        alertModelListFailure(
          error,
          (field) => openMissingField({ kind, id }, field),
          '拉不到列表也可以直接手动填模型名。',
        );
    }
  });
