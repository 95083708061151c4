/** How the three steps look. What was typed is put into the fields by whoever shows them. */
import { build, buildButton } from '../../../ui/build.ts';
import { kindRow, KINDS, type ServicePreset } from '../kinds.ts';
import { candidatesOf, type Draft, type DraftText } from './draft.ts';
import { modelAddSupportsFetch } from './finish.ts';
import { protocolStatus } from './protocol.ts';

/**
 * The labels stand in the order of the steps. A draft counts its steps from 1, so the label of
 * step 2 is STEPS[1].
 */
const STEPS = ['类型', '服务商', '连接'];

/** Relays offer hundreds of models. */
const CHIP_LIMIT = 60;

/**
 * Chooses the step's function by its number and calls it with the draft. Nothing is remembered
 * between two calls: what differs on the page comes from the draft alone. The bar and the content
 * are returned side by side, without a common parent.
 */
export function renderModelAddPage(draft: Draft): HTMLElement[] {
  const content = { 1: kindStep, 2: serviceStep, 3: connectionStep }[draft.step](draft);
  // The next step is another place and no other look of this one.
  content.dataset.key = `step-${draft.step}`;
  // With a tabIndex of -1 a script can focus the content, though the Tab key doesn't stop there.
  // The label needs the role, as a plain div has none that would carry it.
  Object.assign(content, { tabIndex: -1, role: 'group', ariaLabel: STEPS[draft.step - 1] });
  return [stepBar(draft.step), content];
}

/**
 * For step 2 the first circle shows ✓, the second is on and the third shows its number. A line
 * goes before each step but the first, which makes five children: three steps and two lines.
 */
function stepBar(current: number): HTMLElement {
  const steps = STEPS.flatMap((label, at) => {
    const number = at + 1;
    const state = number === current ? ' is-on' : number < current ? ' is-done' : '';
    const step = build(
      'div',
      `model-add-step${state}`,
      build('span', 'model-add-step-num', state === ' is-done' ? '✓' : String(number)),
      label,
    );
    if (number === current) step.ariaCurrent = 'step';
    return at === 0 ? [step] : [build('div', 'model-add-step-line'), step];
  });
  return build('div', 'model-add-steps', ...steps);
}

const title = (text: string, note: string) =>
  build('div', 'model-add-section-title', build('strong', '', text), build('span', '', note));

/**
 * No handler is attached here. As with the other buttons, the data attribute tells what a press
 * means, so renaming one also concerns whoever handles the presses.
 */
const backButton = () => buildButton('btn btn-plain', { maBack: '' }, '← 上一步');

function kindStep(): HTMLElement {
  const cards = KINDS.map((kind) => {
    const { name, description } = kindRow(kind);
    const copy = build('span', 'model-add-copy', build('strong', '', name), build('span', '', description));
    return buildButton(
      'card model-add-kind-card',
      { maKind: kind },
      build('span', 'model-add-kind-avatar', name.charAt(0)),
      copy,
    );
  });
  return build(
    'div',
    '',
    title('这属于哪类模型？', '选完只需填连接信息'),
    build('div', 'model-add-kind-grid', ...cards),
  );
}

/**
 * The cards of the presets carry their id. The last card carries another attribute and no id,
 * since an address of the user's own belongs to no preset.
 */
function serviceStep({ kind }: Draft): HTMLElement {
  const { name, services } = kindRow(kind);
  const cards = services.map((service) => {
    return serviceCard(
      '',
      { maPreset: service.id },
      service.name.charAt(0).toUpperCase(),
      service.name,
      describe(service),
    );
  });
  const custom = serviceCard(' is-custom', { maCustom: '' }, '＋', '自定义地址', '任何兼容接口，协议自动识别');
  return build(
    'div',
    '',
    title(`选择${name}服务商`, '内置地址与默认模型，之后仍可修改'),
    build('div', 'model-add-preset-grid', ...cards, custom),
    build('div', 'model-add-foot', backButton()),
  );
}

/**
 * Uses || and not ??, so an empty string is passed over like a missing one. A preset that has none
 * of the three texts is described as a fixed endpoint.
 */
const describe = ({ model, hint, url }: ServicePreset) => model || hint || url || '固定端点';

/**
 * The extra class is appended as it is, so it has to bring its own leading space, as ' is-custom'
 * does.
 */
function serviceCard(className: string, data: DOMStringMap, logo: string, name: string, note: string): HTMLElement {
  const copy = build(
    'span',
    'model-add-copy model-add-preset-copy',
    build('strong', '', name),
    build('span', '', note),
  );
  return buildButton(`card model-add-preset${className}`, data, build('span', 'model-add-preset-logo', logo), copy);
}

/** Which attribute marks the input of a text. */
export const TEXT_FIELDS: Readonly<Record<DraftText, string>> = {
  name: 'data-ma-name',
  model: 'data-ma-model-input',
  url: 'data-ma-url',
  key: 'data-ma-key',
};

/**
 * The caller's attributes are spread last and so replace the defaults: the key's field turns type
 * 'text' into 'password'. The input lies inside its label, which ties the two together without an
 * id.
 */
function field(
  text: DraftText,
  label: string,
  attributes: Record<string, string>,
  ...notes: HTMLElement[]
): HTMLElement {
  const input = build('input', 'modal-input');
  const all = {
    type: 'text',
    autocomplete: 'off',
    autocapitalize: 'off',
    spellcheck: 'false',
    [TEXT_FIELDS[text]]: '',
    ...attributes,
  };
  // An attribute such as disabled works by being present, even with an empty value. To leave a
  // field enabled, the attribute has to be left out and not set to 'false'.
  for (const [name, value] of Object.entries(all)) input.setAttribute(name, value);
  return build('label', 'field model-add-field', build('span', 'field-label', label), input, ...notes);
}

function connectionStep(draft: Draft): HTMLElement {
  const isFixed = Boolean(draft.service?.fixed);
  const address = field(
    'url',
    '接口地址',
    { inputmode: 'url', placeholder: 'https://api.example.com/v1', ...(isFixed && { disabled: '' }) },
    build('span', 'field-hint', isFixed ? '官方固定端点，无需填写地址。' : '带版本段（如 /v1）。'),
  );
  const key = field('key', 'API Key', {
    type: 'password',
    autocomplete: 'new-password',
    placeholder: 'sk-…（只保存在本机）',
  });
  // Only chat has a row for the protocol, since only there the service is asked for it. The other
  // kinds go by the preset or the address.
  const rows = [address, key, ...(draft.kind === 'chat' ? [protocolRow(draft)] : []), modelsRow(draft)];
  for (const row of rows) row.classList.add('is-full');
  const form = build(
    'div',
    'model-add-form-grid',
    field('name', '名称', { placeholder: '如：DeepSeek / 中转 A' }),
    field('model', '模型', { placeholder: '如：deepseek-chat' }),
    ...rows,
  );
  // The foot is part of the card, so making the card inert also blocks the way back during a save.
  const card = build('div', 'model-add-card', form, foot(draft));
  // What is being saved no longer changes.
  card.inert = draft.isSaving;
  return card;
}

/**
 * The row is a div and no label, as it holds no input. The role makes screen readers announce a
 * changed status without moving the focus.
 */
function protocolRow(draft: Draft): HTMLElement {
  const status = build('span', 'model-add-hint', protocolStatus(draft));
  status.dataset.maProtocolStatus = '';
  status.role = 'status';
  return build('div', 'field model-add-field', build('span', 'field-label', '协议'), status);
}

function modelsRow(draft: Draft): HTMLElement {
  const head = build('div', 'model-add-field-head', build('span', 'field-label', '可用模型'));
  if (modelAddSupportsFetch(draft)) {
    const fetch = buildButton('btn btn-quiet btn-sm', { maFetch: '' }, draft.isFetching ? '⏳ 获取中…' : '获取模型');
    // Only announces the state: unlike disabled, it keeps the button focusable and still lets
    // clicks through. Whoever handles them has to ignore a press during a fetch.
    fetch.ariaDisabled = String(draft.isFetching);
    head.append(fetch);
  }
  const chips = build('div', '', ...modelChips(draft));
  chips.dataset.maModelChips = '';
  return build('div', 'field model-add-field', head, chips);
}

/**
 * With 61 candidates there are 60 chips and a hint that names the total of 61; with exactly 60
 * there is no hint. A chosen model beyond the limit has no chip and shows only in the input.
 */
function modelChips(draft: Draft): HTMLElement[] {
  const candidates = candidatesOf(draft);
  if (candidates.length === 0) {
    return [
      hint(
        modelAddSupportsFetch(draft)
          ? '点「获取模型」拉取候选，或在上面直接输入模型名。'
          : '选择上方预设，或直接输入模型名。',
      ),
    ];
  }
  const chips = candidates.slice(0, CHIP_LIMIT).map((model) => {
    // Spaces around the typed name don't count, so ' m ' still marks the chip of 'm'.
    const isOn = model === draft.model.trim();
    const chip = buildButton(
      `model-add-chip${isOn ? ' is-on' : ''}`,
      { maModel: model, key: model },
      `${isOn ? '✓ ' : ''}${model}`,
    );
    chip.ariaPressed = String(isOn);
    return chip;
  });
  const more =
    candidates.length > CHIP_LIMIT
      ? [hint(`… 共 ${candidates.length} 个，可直接输入模型名，保存后可在详情里筛选。`)]
      : [];
  return [build('div', 'model-add-chip-row', ...chips), ...more];
}

const hint = (text: string) => build('p', 'model-add-hint', text);

/**
 * The box starts unchecked whenever the foot is built, as its state isn't read from the draft
 * here.
 */
function foot({ kind, isSaving }: Draft): HTMLElement {
  const box = build('input', 'check');
  box.type = 'checkbox';
  box.dataset.maDefault = '';
  const save = buildButton('btn btn-primary', { maSubmit: '' }, isSaving ? '正在保存…' : '保存并打开');
  save.disabled = isSaving;
  return build(
    'div',
    'model-add-foot',
    build('label', 'model-add-check', box, ` 保存后设为「${kindRow(kind).name}」默认`),
    build('span', 'model-add-spacer'),
    backButton(),
    save,
  );
}
