/** What the chat models are used for: the default, those that step in for it, and the one that looks at pictures. */
import { cachedModelImageVerdict } from '../../chat/models/image-verdict.ts';
import { visionModelLooksMultimodal } from '../../chat/models/looks-multimodal.ts';
import { activeChatSettings, chatModelKey, chatModelLabel, chatProviderById } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import { build, buildButton } from '../../ui/build.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { redraw } from '../../ui/redraw.ts';
import { changeSettings, savesItself } from '../save.ts';
import {
  addModelFallback,
  applyModelBinding,
  bindVision,
  fallbackCandidates,
  moveModelFallback,
  removeModelFallback,
  visionChoice,
  visionChoices,
} from './bindings.ts';
import { chatModelChoices } from './choices.ts';

const CHAIN_ACTIONS = {
  'fbc-up': (key: string) => moveModelFallback(key, -1),
  'fbc-down': (key: string) => moveModelFallback(key, 1),
  'fbc-remove': removeModelFallback,
};

export function startModelUses() {
  const byId = <T extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as T;
  const defaultModel = byId<HTMLSelectElement>('defaultChatModelSelect');
  const vision = byId<HTMLSelectElement>('settingVisionModelPair');
  const addSelect = byId<HTMLSelectElement>('fallbackAddSelect');
  const addButton = byId<HTMLButtonElement>('fallbackAddBtn');
  const chain = byId('fallbackChainList');

  savesItself(defaultModel, () => applyModelBinding('chat', defaultModel.value));
  savesItself(vision, () => bindVision(vision.value));
  addButton.addEventListener('click', () => changeSettings(() => addModelFallback(addSelect.value)));
  chain.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const key = button?.closest<HTMLElement>('.fbc-row')?.dataset.key;
    const act = Object.entries(CHAIN_ACTIONS).find(([className]) => button?.classList.contains(className))?.[1];
    if (key && act) changeSettings(() => act(key));
  });

  return function draw() {
    const models = chatModelChoices();
    const none = [{ value: chatModelKey(), label: '尚无可选模型（点「编辑」添加提供商并勾选模型）' }];
    fillSelect(defaultModel, models.length > 0 ? models : none, chatModelKey(state.settings.defaultChatModel));
    fillSelect(vision, visionChoices(), visionChoice());

    const labels = state.settings.fallbackChatModels.map((pair) => ({
      key: chatModelKey(pair),
      label: chatModelLabel(chatProviderById(pair.providerId), pair.model),
    }));
    const rows = labels.map(({ key, label }, index) => buildFallbackChainRow(key, label, index, labels.length));
    redraw(
      chain,
      ...(rows.length > 0 ? rows : [build('p', 'cpc-models-empty', '未设置回退。默认模型失败时将直接报错。')]),
    );
    byId('fallbackChainFirst').textContent = labels[0]?.label ?? '未设置回退';
    byId('fallbackChainMore').textContent = labels.length > 1 ? `＋${labels.length - 1} 个` : '';

    const candidates = fallbackCandidates();
    const first = { value: '', label: candidates.length > 0 ? '添加回退模型…' : '没有可添加的模型' };
    fillSelect(addSelect, [first, ...candidates], '');
    addSelect.disabled = addButton.disabled = candidates.length === 0;
    updateVisionMainModelHint(byId('visionMainModelHint'));
  };
}

function buildFallbackChainRow(key: string, label: string, index: number, total: number): HTMLElement {
  const action = (className: string, text: string, title: string, disabled = false) => {
    return Object.assign(buildButton(`btn-icon ${className}`, {}, text), { title, ariaLabel: title, disabled });
  };
  const row = build(
    'div',
    'fbc-row',
    build('span', 'fbc-order', String(index + 1)),
    build('span', 'fbc-copy', label),
    action('fbc-up', '↑', '上移', index === 0),
    action('fbc-down', '↓', '下移', index === total - 1),
    action('fbc-remove', '✕', '从回退链移除'),
  );
  row.dataset.key = key;
  return Object.assign(row, { role: 'group', ariaLabel: label });
}

/** Advises against a second model for pictures when the first one sees them itself. */
function updateVisionMainModelHint(hint: HTMLElement) {
  const { model } = activeChatSettings();
  const seesPictures = cachedModelImageVerdict() === true || visionModelLooksMultimodal(model);
  hint.classList.toggle('set-note-warn', seesPictures);
  hint.textContent = seesPictures
    ? `当前默认模型「${model || '默认模型'}」本来就支持查看图片，建议不要打开这个开关。`
    : '主模型本来就支持查看图片时，建议不要打开这个开关；纯文本模型才需要接一个视觉模型。';
}
