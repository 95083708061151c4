/** One question for each kind of models: who does it now. */
import { gapAction, gapMark, type Gap } from '../../base/gap.ts';
import { chatModelKey, chatModelLabel, chatProviderById, providerName } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { build, buildButton } from '../../ui/build.ts';
import { redraw } from '../../ui/redraw.ts';
import { draw } from '../../ui/template.ts';
import { changeSettings } from '../save.ts';
import {
  addModelFallback,
  applyModelBinding,
  countProviders,
  currentGap,
  describeModelOverview,
  fallbackCandidates,
  modelBindingCurrentId,
  modelCurrentProvider,
  removeModelFallback,
  type CurrentProvider,
} from './bindings.ts';
import { chatModelChoices, followChat, providerLabel, type Choice } from './choices.ts';
import { leadToGap } from './gap-field.ts';
import { kindRow, KINDS, modelProviderList, type ModelKind } from './kinds.ts';
import { modelPicker, onPicked } from './picker.ts';

/** Where there is nothing to choose from. */
const NOTHING: Choice = { value: '', label: '未启用' };

export function startModelOverview(box: HTMLElement) {
  onPicked(box, (kind, value) => {
    if (kind !== 'fallback') changeSettings(() => applyModelBinding(kind as ModelKind, value));
    else if (value) changeSettings(() => addModelFallback(value));
  });
  box.addEventListener('click', ({ target }) => {
    const key = (target as Element).closest<HTMLElement>('[data-mo-fallback-remove]')?.dataset.moFallbackRemove;
    if (key) changeSettings(() => removeModelFallback(key));
    const { gapKind, gapId } = (target as Element).closest<HTMLElement>('[data-gap-id]')?.dataset ?? {};
    if (gapId) leadToGap({ kind: gapKind as ModelKind, id: gapId });
  });
}

export function renderModelOverview(box: HTMLElement) {
  const meta = countProviders() === 0 ? `0 个提供商 · 0 / ${KINDS.length} 类已配置` : describeModelOverview();
  const head = build(
    'div',
    'mo-overview-head',
    build('span', 'mo-overview-title', '当前使用'),
    build('span', 'mo-overview-meta', meta),
  );
  const others = KINDS.filter((kind) => kind !== 'chat').map(kindCard);
  redraw(box, head, build('div', 'mo-grid', chatCard(), ...others));
}

interface CardContent {
  current: CurrentProvider | null;
  /** What is said while there is nobody; empty when there is nobody to choose. */
  status: string;
  model: string;
  sub: string;
  choices: readonly Choice[];
}

function card(
  kind: ModelKind,
  { current, status, model, sub, choices }: CardContent,
  ...more: HTMLElement[]
): HTMLElement {
  const { name } = kindRow(kind);
  const gap = current && currentGap(current);
  const mark = gap ? gapMark(gap) : current ? '已配置' : status;
  const head = build(
    'div',
    'mo-card-head',
    build('span', 'mo-kind-dot', [...name][0]!),
    build('span', 'mo-kind-label', name),
  );
  if (mark) head.append(build('span', `mo-status${current && !gap ? '' : ' is-empty'}`, mark));
  const main = build(
    'div',
    'mo-main',
    ...(model ? [build('div', 'mo-model', model)] : []),
    build('div', 'mo-sub', sub),
  );
  if (gap) main.append(gapButton(current, gap));
  const picker = modelPicker({
    kind,
    label: `切换${name}${kind === 'chat' ? '模型' : ''}`,
    choices,
    chosen: modelBindingCurrentId(kind),
  });
  const body = build('div', 'mo-card-body', main, build('div', 'mo-control', drawn(picker)));
  return build('div', `mo-card${kind === 'chat' ? ' mo-card-wide' : ''}`, head, body, ...more);
}

function drawn(view: unknown): Element {
  const box = build('div', '');
  draw(box, view);
  return box.firstElementChild!;
}

function gapButton({ kind, provider }: CurrentProvider, gap: Gap): HTMLElement {
  const button = buildButton('btn btn-soft btn-sm mo-gap', { gapKind: kind, gapId: provider.id }, gapAction(gap));
  button.ariaLabel = `${gapAction(gap)}：${providerName(provider)}`;
  return button;
}

function chatCard(): HTMLElement {
  const choices = chatModelChoices();
  const { defaultChatModel } = state.settings;
  const isOffered = choices.some(({ value }) => value === chatModelKey(defaultChatModel));
  const current = isOffered ? modelCurrentProvider('chat') : null;
  const content: CardContent = {
    current,
    status: choices.length > 0 ? '未指定' : '',
    model: current?.model ?? '',
    sub: current ? describeChat(current.provider) : '先到「我的模型」添加一家对话服务',
    choices: choices.length > 0 ? choices : [NOTHING],
  };
  return card('chat', content, fallbackRow());
}

const describeChat = (provider: ProviderProfile) =>
  `${providerName(provider)} · ${kindRow('chat').protocolName(provider)} · ${provider.selectedModels?.length ?? 0} 个可用模型`;

/** Who steps in when the default model fails, in this order. */
function fallbackRow(): HTMLElement {
  const chips = state.settings.fallbackChatModels.map((pair, index) => {
    const key = chatModelKey(pair);
    const remove = buildButton('mo-fb-x', { moFallbackRemove: key }, '×');
    remove.ariaLabel = '移除回退模型';
    const label = chatModelLabel(chatProviderById(pair.providerId), pair.model);
    const name = build('span', 'mo-fb-name', label);
    name.title = label;
    const chip = build('span', 'mo-fb-chip', build('span', 'mo-fb-num', String(index + 1)), name, remove);
    chip.dataset.key = key;
    return Object.assign(chip, { role: 'group', ariaLabel: label });
  });
  const row = build('div', 'mo-fallback', build('span', 'mo-fb-label', '失败回退'), ...chips);
  if (chips.length === 0) row.append(build('span', 'mo-fb-empty', '未设置，默认模型失败时不会自动切换'));
  const candidates = fallbackCandidates();
  if (candidates.length > 0)
    row.append(
      drawn(
        modelPicker({
          kind: 'fallback',
          label: '添加回退模型',
          choices: candidates,
          text: '＋ 添加回退',
          isSmall: true,
        }),
      ),
    );
  return row;
}

function kindCard(kind: ModelKind): HTMLElement {
  const { noneLabel, protocolName } = kindRow(kind);
  const providers = modelProviderList(kind).map((provider) => ({ value: provider.id, label: providerLabel(provider) }));
  const stopgap = kind === 'embedding' || kind === 'rerank' ? followChat() : [];
  const offered = [...providers, ...stopgap];
  const current = modelCurrentProvider(kind);
  const name = current && providerName(current.provider);
  return card(kind, {
    current,
    status: offered.length > 0 ? '未启用' : '',
    model: current ? current.model || name! : offered.length > 0 ? '未启用' : '',
    sub: current
      ? `${name} · ${current.kind !== kind ? '对话模型 · 不建议' : protocolName(current.provider)}`
      : offered.length > 0
        ? '选择要使用的提供商'
        : '去「我的模型」添加',
    choices: offered.length === 0 ? [NOTHING] : noneLabel ? [{ value: '', label: noneLabel }, ...offered] : offered,
  });
}
