/** The page on which the user adds a provider, in three steps: its kind, its service, and how to connect to it. */
import { live } from 'lit-html/directives/live.js';
import { SERVICES } from '../../../../common/services.ts';
import { adviseOnSite } from '../../../base/errors/key-sites.ts';
import { isNarrow } from '../../../base/layout.ts';
import { offerToResend } from '../../../conversation/chat-notices.ts';
import { chatSettingsOf } from '../../../providers/models/pairs.ts';
import { speechEndNote } from '../../../providers/speech/compatible.ts';
import { lastOpenConversation } from '../../../state/conversations.ts';
import { leaveForm, showToast } from '../../../ui/dialogs.ts';
import { isComposingKey } from '../../../ui/keyboard.ts';
import { closeLayer, openLayer } from '../../../ui/layers.ts';
import { draw, html, nothing, repeat, type TemplateResult } from '../../../ui/template.ts';
import { settingsSections } from '../../frame/sections.ts';
import { alertModelListFailure } from '../ask-provider.ts';
import { embeddingNote } from '../bindings.ts';
import { kindRow, KINDS, type ModelKind, type ServicePreset } from '../kinds.ts';
import { modelsPage, modelsPageMoved } from '../navigation.ts';
import { replacementNote } from '../providers.ts';
import { createModelFromAdd, fetchModelAddModels, isOnlyChoice, isToBeUsed } from './add.ts';
import { doubtAbout, findGap, isKeyRefused, lacksKey, programGap, protocolStatus } from './doubts.ts';
import {
  candidatesOf,
  changeDraft,
  chooseModel,
  chooseKind,
  chooseService,
  closeModelAddPage,
  credentialsOf,
  currentDraft,
  type Draft,
  draftChanged,
  type DraftText,
  dropDraft,
  isDraftWritten,
  modelAddInput,
  modelAddSupportsFetch,
  runModelAddDetect,
  serviceOf,
  settleAddress,
  stepBack,
} from './draft.ts';

/**
 * A label's index plus one is its step number in the draft, and startModelWizard makes one layer
 * per label. A new step therefore needs a label here, a renderer in wizard and a number in the
 * draft's type.
 */
const STEPS = ['类型', '服务商', '连接'];

/** The form's fields from first to last, each with its selector. */
const INPUTS: Readonly<Record<DraftText, string>> = {
  name: '[data-ma-name]',
  model: '[data-ma-model-input]',
  url: '[data-ma-url]',
  key: '[data-ma-key]',
};

/** How many models are shown for choice. Relays offer hundreds. */
const CHIP_LIMIT = 60;

const body = () => document.getElementById('modelAddBody')!;
/**
 * Finds nothing on the first two steps, which have no text fields, so callers must cope with null.
 */
const inputOf = (text: DraftText) => body().querySelector<HTMLInputElement>(INPUTS[text]);

/** Leads to a field that is empty or wrong. What is pasted there takes the place of the old text. */
function leadTo(text: DraftText) {
  inputOf(text)?.focus();
  inputOf(text)?.select();
}

/** Does what ends the wizard, if it is open. What the user has entered there would be lost, so they are asked first. */
export const leaveWizard = (leave: () => void) => leaveForm(isDraftWritten(), leave);

/** Leads to the step before, where all entries are kept, and from the first one out of the wizard. */
export const goBackInWizard = () => (currentDraft()?.step === 1 ? leaveWizard(stepBack) : stepBack());

/**
 * Wires the wizard to the page. Call it once, when the page's elements exist: each call adds its
 * own listeners and its own set of layers.
 */
export function startModelWizard() {
  // The step whose layers are open now, or 0 while no draft is shown. Comparing with it tells a
  // move between steps from a mere change of the entries.
  let shownStep = 0;
  /** Each step is a layer, so that going back leads through all of them, and not out of the settings. */
  const layers = STEPS.map(() => ({ element: body(), leave: goBackInWizard }));

  // Runs after each change of the draft, so also on every keystroke. The content is redrawn each
  // time, but layers, scroll position and focus are touched only when the step differs, or typing
  // would lose its place.
  function drawWizard() {
    const draft = currentDraft();
    draw(body(), draft ? wizard(draft) : nothing);
    const step = draft?.step ?? 0;
    if (step === shownStep) return;
    // Set before the layers change, so that a drawing started meanwhile finds this step already
    // handled.
    shownStep = step;
    // Layers with an index below the step are open, the others closed. At step 2 these are the
    // layers 0 and 1; going back to step 1 closes layer 1, and step 0 closes all three.
    layers.forEach((layer, at) => (at < step ? openLayer : closeLayer)(layer));
    if (step === 0) return;
    document.getElementById('settingsContent')!.scrollTop = 0;
    // Comes last, since the fields to choose from exist only after the drawing, and focusing must
    // not undo the scroll to the top.
    takeFocus();
  }

  // Both signals are needed. Opening or closing the wizard changes the view without calling
  // draftChanged, while an edit calls draftChanged and leaves the view alone.
  modelsPageMoved.add(drawWizard);
  draftChanged.add(drawWizard);
  // This button ends the wizard from any step, unlike goBackInWizard, which goes back one step at
  // a time.
  document.getElementById('modelAddBackBtn')!.addEventListener('click', () => leaveWizard(closeModelAddPage));
  for (const end of [settingsSections.closing, settingsSections.tabChosen])
    end.add(() => {
      // dropDraft announces no change, so nothing is redrawn here and the layers have to be closed
      // explicitly. Without a draft, goBackInWizard does nothing.
      dropDraft();
      layers.forEach(closeLayer);
    });
}

/** Focuses the first empty field, or the new step itself. On a phone the keyboard would cover the form. */
function takeFocus() {
  // The order of INPUTS decides which empty field wins. A custom address starts with an empty
  // name, so the name gets the focus; a preset that fills name, model and address leaves the key.
  const texts = Object.keys(INPUTS) as DraftText[];
  const empty = isNarrow() ? null : texts.map(inputOf).find((input) => input && !input.disabled && !input.value);
  // The root of each step has tabindex -1: code can focus it, but the Tab key skips it. It also
  // serves when no field is empty.
  (empty ?? body().querySelector<HTMLElement>('[tabindex="-1"]'))?.focus({ preventScroll: true });
}

const wizard = (draft: Draft): TemplateResult =>
  html`<div class="model-add-steps">${STEPS.map((label, at) => stepMark(label, at + 1, draft.step))}</div>
    ${{ 1: kindStep, 2: serviceStep, 3: connectionStep }[draft.step](draft)}`;

/**
 * With current at 2, step 1 gets a tick, step 2 is highlighted and step 3 shows its plain number.
 * The connecting line belongs to the later mark, so the first has none.
 */
function stepMark(label: string, number: number, current: number): TemplateResult {
  const isDone = number < current;
  const isCurrent = number === current;
  return html`${number > 1 ? html`<div class="model-add-step-line"></div>` : nothing}
    <div
      class="model-add-step ${isCurrent ? 'is-on' : isDone ? 'is-done' : ''}"
      aria-current=${isCurrent ? 'step' : nothing}
      ><span class="model-add-step-num">${isDone ? '✓' : number}</span>${label}</div
    >`;
}

const title = (text: string, note: string) =>
  html`<div class="model-add-section-title"><strong>${text}</strong><span>${note}</span></div>`;

const backButton = () =>
  html`<button type="button" class="btn btn-plain" data-ma-back @click=${goBackInWizard}>← 上一步</button>`;

// Each step has a root element of its own, so that screen readers announce it when it takes the focus.

const kindStep = (): TemplateResult =>
  html`<div tabindex="-1" role="group" aria-label="类型">
    ${title('这属于哪类模型？', '选完只需填连接信息')}
    <div class="model-add-kind-grid">${KINDS.map(kindCard)}</div>
  </div>`;

function kindCard(kind: ModelKind): TemplateResult {
  const { name, description } = kindRow(kind);
  return html`<button type="button" class="card model-add-kind-card" data-ma-kind=${kind} @click=${() => chooseKind(kind)}>
    <span class="model-add-kind-avatar">${name.charAt(0)}</span>
    <span class="model-add-copy"><strong>${name}</strong><span>${description}</span></span>
  </button>`;
}

function serviceStep(draft: Draft): TemplateResult {
  const { name, services, ownAddressNote = '任何兼容接口，协议自动识别' } = kindRow(draft.kind);
  // The service must be chosen first, because the detection reads address and key from the draft.
  // chooseService changes that same object, so the reference stays valid. For a kind other than
  // chat, or while the address is empty, the detection ends at once.
  const choose = (id?: string) => {
    chooseService(id);
    void runModelAddDetect(draft);
  };
  return html`<div tabindex="-1" role="group" aria-label="服务商">
    ${title(`选择${name}服务商`, '内置地址与默认模型，之后仍可修改')}
    <div class="model-add-preset-grid">
      ${services.map(
        (service) =>
          html`<button
            type="button"
            class="card model-add-preset"
            data-ma-preset=${service.id}
            @click=${() => choose(service.id)}
          >
            ${serviceCopy(service.name.charAt(0).toUpperCase(), service.name, describe(service))}
          </button>`,
      )}
      <button type="button" class="card model-add-preset is-custom" data-ma-custom @click=${() => choose()}>
        ${serviceCopy('＋', '自定义地址', ownAddressNote)}
      </button>
    </div>
    <div class="model-add-foot">${backButton()}</div>
  </div>`;
}

/**
 * Falls through empty texts as well as missing ones: the default model, then the hint, then the
 * address, and last a fixed label.
 */
const describe = ({ model, hint, url }: ServicePreset) => model || hint || url || '固定端点';

const serviceCopy = (logo: string, name: string, note: string) =>
  html`<span class="model-add-preset-logo">${logo}</span>
    <span class="model-add-copy model-add-preset-copy"><strong>${name}</strong><span>${note}</span></span>`;

interface Field {
  label: string;
  placeholder: string;
  hint?: string | TemplateResult | typeof nothing;
  isDisabled?: boolean;
}

/**
 * Draws one field of the draft. The data-ma attributes set here are what INPUTS searches for, so
 * both must change together.
 */
function field(draft: Draft, text: DraftText, { label, placeholder, hint, isDisabled = false }: Field): TemplateResult {
  // A typed key inserts single characters, so the inserted text holds "://" only when a whole
  // address arrives at once. Such an address counts as complete and is detected after the typing
  // pause; a typed one waits until the field is left. Deleting gives no data, which counts as
  // typed.
  const onInput = ({ target, data, isComposing }: InputEvent) =>
    modelAddInput(text, (target as HTMLInputElement).value, !isComposing && Boolean(data?.includes('://')));
  const onBlur = ({ target }: Event) => {
    // When another window takes the focus, the user will come back to the field, so they haven't left it.
    const isLeft = currentDraft() === draft && draft.step === 3 && document.activeElement !== target;
    // The checks also keep a late blur, such as one from a field removed with its step, from
    // changing a draft that is gone or on another step.
    if (text === 'url' && isLeft) settleAddress(draft);
  };
  // The key comes last. On a phone, the keyboard lies over the button that saves.
  const onKey = (event: KeyboardEvent) => {
    // A held Enter key repeats, and a repeat would count as the second press that saves a doubted
    // key. An Enter that only confirms an input method's suggestion must not submit either.
    if (text === 'key' && event.key === 'Enter' && !event.repeat && !isComposingKey(event)) void submit(draft);
  };
  // live compares with what the input really holds, not with the last drawn value. So the field is
  // also corrected when the draft's text stays the same but the user's typing differs from it.
  return html`<label class="field model-add-field ${text === 'url' || text === 'key' ? 'is-full' : ''}">
    <span class="field-label">${label}</span>
    <input
      class="modal-input"
      type="text"
      inputmode=${text === 'url' || text === 'key' ? 'url' : nothing}
      autocomplete="off"
      autocapitalize="off"
      autocorrect="off"
      spellcheck="false"
      data-1p-ignore
      data-lpignore="true"
      data-bwignore
      data-form-type="other"
      ?data-key-field=${text === 'key'}
      placeholder=${placeholder}
      ?data-ma-name=${text === 'name'}
      ?data-ma-model-input=${text === 'model'}
      ?data-ma-url=${text === 'url'}
      ?data-ma-key=${text === 'key'}
      ?disabled=${isDisabled}
      .value=${live(draft[text])}
      @input=${onInput}
      @blur=${onBlur}
      @keydown=${onKey}
    />
    ${hint ? html`<span class="field-hint">${hint}</span>` : nothing}
  </label>`;
}

function connectionStep(draft: Draft): TemplateResult {
  const isDisabled = Boolean(draft.service?.fixed);
  // The kind's own note wins. Otherwise the version hint appears for a custom or edited address,
  // and for a preset's untouched address only if that contains a version such as /v1.
  const { services, ownAddressNote = takesVersion(draft) ? '带版本段（如 /v1）' : '' } = kindRow(draft.kind);
  const endNote = draft.kind === 'tts' ? speechEndNote(draft.url) : '';
  // A fixed endpoint comes first, then the note on the speech address, then the general note. An
  // empty result draws no hint.
  const urlHint = isDisabled ? '官方固定端点，无需填写地址。' : endNote || (ownAddressNote && `${ownAddressNote}。`);
  // The example is the first service's model, so each kind needs at least one service.
  const modelExample = draft.service?.program ? '点「获取模型」来选' : `如：${services[0]!.model}`;
  const modelHint = replacementNote(draft.lackedModel, draft.model);
  const sharingNote = draft.kind === 'embedding' && embeddingNote([draft.url]);
  // Another press saves what was doubted, but a double click is no second thought.
  const onSubmit = ({ detail }: MouseEvent) => detail < 2 && submit(draft);
  const onDefault = ({ target }: Event) => changeDraft({ setDefault: (target as HTMLInputElement).checked });
  // inert blocks the whole form while saving, including the back button, so the entries can't
  // change under the request.
  return html`<div tabindex="-1" role="group" aria-label="连接" class="model-add-card" ?inert=${draft.isSaving}>
    <div class="model-add-form-grid">
      ${field(draft, 'name', { label: '名称', placeholder: '如：DeepSeek / 中转 A' })}
      ${field(draft, 'model', { label: '模型', placeholder: modelExample, hint: modelHint })}
      ${field(draft, 'url', { label: '接口地址', placeholder: 'https://api.example.com/v1', hint: urlHint, isDisabled })}
      ${field(draft, 'key', {
        label: 'API Key',
        placeholder: draft.service?.program ? '不用填' : 'sk-…（只保存在本机）',
        hint: keySource(draft),
      })}
      ${
        draft.kind === 'chat'
          ? html`<div class="field model-add-field is-full">
            <span class="field-label">协议</span>
            <span class="model-add-hint" role="status" data-ma-protocol-status>${protocolStatus(draft)}</span>
          </div>`
          : nothing
      }
      <div class="field model-add-field is-full">
        <div class="model-add-field-head">
          <span class="field-label">可用模型</span>
          ${modelAddSupportsFetch(draft) ? fetchButton(draft) : nothing}
        </div>
        <div class="model-add-chips" data-ma-model-chips>
          ${draft.service?.note ? hintLine(draft.service.note) : nothing}${modelChips(draft)}
        </div>
      </div>
    </div>
    ${sharingNote ? hintLine(sharingNote) : nothing}
    <div class="model-add-foot">
      <label class="model-add-check">
        <input
          class="check"
          type="checkbox"
          data-ma-default
          .checked=${live(isToBeUsed(draft))}
          ?disabled=${isOnlyChoice(draft)}
          @change=${onDefault}
        />
        ${`保存后设为「${kindRow(draft.kind).name}」默认`}
      </label>
      <span class="model-add-spacer"></span>
      ${backButton()}
      <button
        type="button"
        class="btn btn-primary"
        data-ma-submit
        ?disabled=${draft.isSaving}
        @click=${onSubmit}
      >
        ${draft.isSaving ? '正在保存…' : '保存并打开'}
      </button>
    </div>
  </div>`;
}

/** Whether the address needs a version. A few services have none in theirs. */
const takesVersion = ({ url, service }: Draft) => url !== service?.url || /\/v\d/.test(url);

/** Leads who has no key yet, or a wrong one, to the page where the service gives them one. */
function keySource(draft: Draft): string | TemplateResult | typeof nothing {
  // The service is found by the address, not by the chosen preset, so a custom address that
  // belongs to a known service gets its link too.
  const service = serviceOf(draft);
  const isRefused = isKeyRefused(draft);
  // The key itself may tell what is wrong with it.
  const { advice } = isRefused ? adviseOnSite('APP_KEY_INVALID', credentialsOf(draft)) : {};
  // Advice drawn from the key and its address is more exact than the general texts below, so it
  // replaces them.
  if (advice) return advice;
  // A key that is present and not refused needs no link, and then the field has no hint at all.
  const page = service && (!draft.key || isRefused) && SERVICES[service].keyUrl;
  if (!page) return isRefused ? '服务商不认这个 Key。请重新复制完整的，或者新建一个。' : nothing;
  const link = html`<a href=${page} target="_blank" rel="noopener noreferrer">${new URL(page).host}</a>`;
  return isRefused
    ? html`服务商不认这个 Key。在 ${link} 重新复制完整的，或者新建一个。`
    : html`还没有 Key？在 ${link} 注册后就能创建。`;
}

/**
 * Unlike disabled, aria-disabled blocks neither focus nor clicks, so the focus stays on the button
 * while the models are fetched.
 */
const fetchButton = (draft: Draft) =>
  html`<button
    type="button"
    class="btn btn-quiet btn-sm"
    data-ma-fetch
    aria-disabled=${draft.isFetching}
    @click=${() => fetchModels(draft)}
  >
    ${draft.isFetching ? '⏳ 获取中…' : '获取模型'}
  </button>`;

const hintLine = (text: string) => html`<p class="model-add-hint">${text}</p>`;

function modelChips(draft: Draft): TemplateResult {
  const candidates = candidatesOf(draft);
  // A program on the user's computer that is silent or has no models explains itself first.
  // Otherwise the hint depends on whether the list can be fetched for this kind and service.
  if (candidates.length === 0)
    return hintLine(
      programGap(draft) ||
        (modelAddSupportsFetch(draft) ? '点「获取模型」拉取候选，或在上面直接输入模型名。' : '在上面直接输入模型名。'),
    );
  // Trimmed, so that a typed name with stray spaces still marks its chip.
  const chosen = draft.model.trim();
  // Names serve as the keys of repeat, so they must be unique. With 61 candidates, 60 chips appear
  // and the line below gives the total of 61; a chosen model beyond the limit has no chip to mark.
  return html`<div class="model-add-chip-row">
      ${repeat(
        candidates.slice(0, CHIP_LIMIT),
        (model) => model,
        (model) =>
          html`<button
            type="button"
            class="model-add-chip ${model === chosen ? 'is-on' : ''}"
            data-ma-model=${model}
            aria-pressed=${model === chosen}
            @click=${() => chooseModel(model)}
          >
            ${model === chosen ? `✓ ${model}` : model}
          </button>`,
      )}
    </div>
    ${
      candidates.length > CHIP_LIMIT
        ? hintLine(`… 共 ${candidates.length} 个，可直接输入模型名，保存后可在详情里筛选。`)
        : nothing
    }`;
}

async function submit(draft: Draft) {
  // Enter or a click can come before the address was settled. This tidies it and moves misplaced
  // entries to their own fields before they are checked and saved.
  settleAddress(draft);
  if (await createModelFromAdd(draft)) {
    const added = `已添加「${draft.name.trim()}」`;
    // A missing key is asked about first, because doubtAbout stays silent on a refusal when no key
    // was sent.
    const doubt = lacksKey(draft) ? '，填了 Key 才能用' : doubtAbout(draft);
    // True if the last open conversation uses the provider that the models page now shows. Only
    // then, and without a doubt, is resending offered; a doubt is always shown as a warning.
    const answersNow = chatSettingsOf(lastOpenConversation()).providerId === modelsPage.openId;
    if (answersNow && !doubt) offerToResend(added);
    else showToast(added + doubt, { kind: doubt ? 'warn' : 'ok' });
  } else {
    // A false result can also mean that the user has left this draft, and then nothing is said.
    // The gap is looked up after the wait, so it includes a refusal that came meanwhile.
    const gap = currentDraft() === draft && findGap(draft);
    if (!gap) return;
    showToast(gap.text, { kind: 'warn' });
    leadTo(gap.field);
  }
}

async function fetchModels(draft: Draft) {
  settleAddress(draft);
  try {
    const count = await fetchModelAddModels(draft);
    // A count of 0 gets no message.
    if (count > 0) showToast(`已获取 ${count} 个模型`, { kind: 'ok' });
  } catch (error) {
    // A failure that concerns the address leads to its field, and any other field named leads to
    // the key.
    alertModelListFailure(error, (field) => leadTo(field === 'baseUrl' ? 'url' : 'key'));
  }
}
