/**
 * The settings that are one control each, wherever in the panel it is. Tables say what a control shows and what an
 * edit writes; `startPlainSettings` binds them. To add a setting, add a row.
 */
import { serversComputer } from '../base/servers-computer.ts';
import { IS_MOBILE_DEVICE, OPERATES_PHONE } from '../platform/edition.ts';
import { isChatModelBinding } from '../providers/auxiliary/targets.ts';
import { currentAgentAccess } from '../state/agent-access.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { CHAT_SAMPLING_FIELDS, normalizeSamplingInput } from '../state/config/sampling.ts';
import { lastOpenConversation } from '../state/conversations.ts';
import { DEFAULT_SETTINGS, type Settings, THINKING_EFFORTS } from '../state/settings/defaults.ts';
import { numberFor } from '../state/settings/normalize.ts';
import { controls } from '../ui/controls.ts';
import { showCustomConfirm } from '../ui/dialogs.ts';
import { byId } from '../ui/elements.ts';
import { fillSelect } from '../ui/fill-select.ts';
import { settingsSections } from './frame/sections.ts';
import {
  bindMemory,
  bindRecall,
  type Choice,
  embeddingChoiceNote,
  memoryChoice,
  memoryChoices,
  recallChoice,
  recallChoices,
} from './models/bindings.ts';
import { kindRow, modelProviderList } from './models/kinds.ts';
import { autoSave, changeSettings, show } from './save.ts';

interface PlainSetting<Value> {
  /** The value in the settings, or the default if that is invalid. */
  shows(): Value;
  /** Puts the control's value into the settings; invalid input becomes the nearest valid value. */
  writes(value: Value): void;
}

interface PlainField extends PlainSetting<string> {
  /** The options of a select, unless they are in the markup. */
  choices?(): Choice[];
  /** A text elsewhere in the page that depends on the control's value. */
  note?: { id: string; text(value: string): string };
}

const changeRecord = (change: Partial<Settings>) => void Object.assign(state.settings, change);

/** The number of rounds after which the memory is summarised: the typed number plus `step`. */
const memoryRounds = (text: string, step = 0) => numberFor('memoryEvery', numberFor('memoryEvery', text) + step);

/** Text fields, number fields and selects by their id. */
const FIELDS: Readonly<Record<string, PlainField>> = {
  settingTtsSpeed: {
    shows: () => String(state.settings.ttsSpeed),
    writes: (text) => changeRecord({ ttsSpeed: numberFor('ttsSpeed', text) }),
    note: { id: 'ttsSpeedLabel', text: (value) => `${Number(value).toFixed(1)}x` },
  },
  settingTtsVolume: {
    shows: () => String(state.settings.ttsVolume ?? 1),
    writes: (text) => changeRecord({ ttsVolume: numberFor('ttsVolume', text) }),
    note: { id: 'ttsVolumeLabel', text: (value) => `${Math.round(Number(value) * 100)}%` },
  },
  settingMemoryEvery: {
    shows: () => String(state.settings.memoryEvery || DEFAULT_SETTINGS.memoryEvery),
    writes: (text) => changeRecord({ memoryEvery: memoryRounds(text) }),
  },
  settingThinkingEffort: {
    shows: () => state.settings.thinkingEffort,
    writes(choice) {
      const thinkingEffort = THINKING_EFFORTS.includes(choice) ? choice : 'off';
      changeRecord({ thinkingEffort, thinkingMode: thinkingEffort !== 'off' });
    },
    note: { id: 'thinkingModeHint', text: thinkingModeHint },
  },
  settingMemoryModel: { choices: memoryChoices, shows: memoryChoice, writes: bindMemory },
  settingMemoryEmbeddingProvider: recallStage(
    'embedding',
    'memoryEmbeddingHint',
    '当前用对话模型做关键词兜底（本地哈希，不逐条发请求）；效果不如专用嵌入模型。',
    embeddingChoiceNote,
  ),
  settingMemoryRerankProvider: recallStage(
    'rerank',
    'memoryRerankHint',
    '当前用对话模型代替重排序，效果与成本都不如专用重排序模型。',
  ),
};

/** Switches by their id. */
const SWITCHES: Readonly<Record<string, PlainSetting<boolean>>> = {
  settingThirdPerson: onOff('thirdPerson'),
  settingAgentPhoneEnabled: onOff('agentPhoneEnabled'),
  settingAgentBrowserEnabled: onOff('agentBrowserEnabled'),
};

/** Groups of radio buttons by their name. */
const RADIOS: Readonly<Record<string, PlainSetting<string>>> = {
  ttsLang: {
    shows: () => state.settings.ttsLang || DEFAULT_SETTINGS.ttsLang,
    writes: (ttsLang) => changeRecord({ ttsLang }),
  },
  replyDisplayMode: {
    shows: () =>
      state.settings.replyDisplayMode === 'simultaneous' ? 'simultaneous' : DEFAULT_SETTINGS.replyDisplayMode,
    writes: (replyDisplayMode) => changeRecord({ replyDisplayMode }),
  },
  agentAccess: { shows: currentAgentAccess, writes: chooseAgentAccess },
};

function onOff(name: 'thirdPerson' | 'agentPhoneEnabled' | 'agentBrowserEnabled'): PlainSetting<boolean> {
  return { shows: () => state.settings[name], writes: (isOn) => changeRecord({ [name]: isOn }) };
}

const EFFORT_WORDS: Readonly<Record<string, string>> = { low: '低（快速）', high: '高（均衡）', max: '极高（深度）' };

function thinkingModeHint(effort: string): string {
  const words = EFFORT_WORDS[effort];
  return words
    ? `已请求「${words}」强度；不认这一档的服务商会忽略或自动降档。`
    : '已关闭思考：会显式请求服务商不要思考。';
}

/**
 * The choice of a model for recall. A chat model can take the place of an embedding or rerank model, but works worse.
 */
function recallStage(
  kind: 'embedding' | 'rerank',
  hintId: string,
  stopgapHint: string,
  noteOn = (_choice: string) => '',
): PlainField {
  const { name } = kindRow(kind);
  const missing = `还没有${name}提供商 → 去「模型 → ${name}」添加一个，或从下拉里选对话模型兜底`;
  return {
    choices: () => recallChoices(kind),
    shows: () => recallChoice(kind),
    writes: (choice) => bindRecall(kind, choice),
    note: {
      id: hintId,
      text: (choice) =>
        isChatModelBinding(choice) ? stopgapHint : modelProviderList(kind).length > 0 ? noteOn(choice) : missing,
    },
  };
}

const fullAccessQuestion = (computer: string) => `「完全访问」= AI 可以在${computer}上做任何事，且**不再询问你**。

开启后，AI 可以：
· 读写${computer}上任意路径的文件
· 执行 PowerShell / cmd 命令（含删除类命令）
· **删除文件与目录** —— 不进回收站、无法恢复
· 覆盖已有文件（原内容不一定有备份）
· 改注册表、关机、下载并执行网上的脚本

与另外两档的关键差别：**这些操作都不会再问你**。
发现问题只能事后补救，而删除这类操作是补救不了的。

请只在你自己可控、且信任当前对话内容时开启。确定吗？`;

function chooseAgentAccess(level: string) {
  if (level === 'full' && currentAgentAccess() !== 'full') void askForFullAccess();
  else changeRecord({ agentAccess: level });
}

/**
 * Asks before the persona gets full access. The old level stays until the user agrees, and other edits are saved
 * meanwhile.
 */
async function askForFullAccess() {
  const isGranted = await showCustomConfirm(fullAccessQuestion(serversComputer()), '⚠️ 开启「完全访问」');
  if (isGranted) changeSettings(() => changeRecord({ agentAccess: 'full' }));
}

export function startPlainSettings() {
  for (const [id, { shows, writes, choices, note }] of Object.entries(FIELDS)) {
    const control = byId<HTMLInputElement>(id);
    const followControl = () => {
      if (control.type === 'range') updateSliderFill(control);
      if (note) byId(note.id).textContent = note.text(control.value);
    };
    autoSave(control, () => writes(control.value));
    control.addEventListener('input', followControl);
    drawOnChanges(() => {
      if (choices) fillSelect(byId<HTMLSelectElement>(id), choices(), shows());
      else show(control, shows());
      followControl();
    });
  }
  for (const [id, { shows, writes }] of Object.entries(SWITCHES)) {
    const control = byId<HTMLInputElement>(id);
    autoSave(control, () => writes(control.checked));
    drawOnChanges(() => show(control, shows()));
  }
  for (const [name, { shows, writes }] of Object.entries(RADIOS)) {
    for (const radio of document.querySelectorAll<HTMLInputElement>(`input[name="${name}"]`)) {
      autoSave(radio, () => writes(radio.value));
      drawOnChanges(() => show(radio, radio.value === shows()));
    }
  }
  for (const field of CHAT_SAMPLING_FIELDS) startSamplingField(field);

  const rounds = byId<HTMLInputElement>('settingMemoryEvery');
  byId('memoryEveryMinus').addEventListener('click', () => changeByButton(rounds, -1));
  byId('memoryEveryPlus').addEventListener('click', () => changeByButton(rounds, 1));
  byId('memoryNowBtn').addEventListener('click', () => controls.summariseMemory.press(lastOpenConversation()?.id));
  syncAgentSectionsByDevice();
}

function drawOnChanges(draw: () => void) {
  changes.settings.add(draw);
  draw();
}

/** Changes a number by a button, with the events of a typed change, so that it is saved like any edit. */
function changeByButton(field: HTMLInputElement, by: 1 | -1) {
  const next = String(memoryRounds(field.value, by));
  if (next === field.value) return;
  field.value = next;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

/**
 * Shows what is for phones, for the phone app or for browsers. That depends on the device and not on the window's width.
 * From any browser, also a phone's, she works on the server's computer.
 */
function syncAgentSectionsByDevice() {
  const here = [IS_MOBILE_DEVICE && 'phone', OPERATES_PHONE ? 'app' : 'browser'];
  for (const section of document.querySelectorAll<HTMLElement>('[data-device]'))
    section.classList.toggle('hidden', !here.includes(section.dataset.device!));
}

type SamplingField = (typeof CHAT_SAMPLING_FIELDS)[number];

/** The stored parameter; an empty text stands for the provider's default. */
const storedSampling = (field: SamplingField) => normalizeSamplingInput(state.settings[field.setting], field);

/**
 * Connects the slider and the switch of a sampling parameter. While the switch is off, the provider's default applies.
 */
function startSamplingField(field: SamplingField) {
  const toggle = byId<HTMLInputElement>(field.enableElement);
  const slider = byId<HTMLInputElement>(field.element);

  /** The value of the two controls; an empty text stands for the provider's default. */
  const chosen = () => (toggle.checked ? normalizeSamplingInput(slider.value, field) : '');

  function followControls() {
    slider.disabled = !toggle.checked;
    updateSliderFill(slider);
    updateSamplingValueLabel(field, chosen());
  }

  function showStored() {
    const value = storedSampling(field);
    show(toggle, value !== '');
    show(slider, String(value === '' ? field.defaultValue : value));
    followControls();
  }

  for (const control of [toggle, slider]) {
    autoSave(control, () => changeRecord({ [field.setting]: chosen() }));
    control.addEventListener('input', followControls);
  }
  settingsSections.fill.add(showStored);
  // A slider that is switched off keeps its position until the panel opens again, in case the user switches it back on.
  changes.settings.add(() => void (storedSampling(field) !== chosen() && showStored()));
  showStored();
}

function updateSamplingValueLabel({ valueElement, decimals }: SamplingField, value: number | '') {
  const label = byId(valueElement);
  label.textContent = value === '' ? '服务商默认' : String(Number(value.toFixed(decimals)));
  label.classList.toggle('text-dim', value === '');
}

/** Tells the style sheet up to which point it colours the slider's track. */
function updateSliderFill(slider: HTMLInputElement) {
  const min = Number(slider.min || 0);
  const max = Number(slider.max || 100);
  const share = max > min ? (Number(slider.value || min) - min) / (max - min) : 0;
  slider.style.setProperty('--slider-progress', `${Math.min(1, Math.max(0, share)) * 100}%`);
}
