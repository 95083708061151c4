/** The list of one kind's providers, and the head above a provider's detail. */
import { gapMark } from '../../base/gap.ts';
import { providerName } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { build, buildButton, icon } from '../../ui/build.ts';
import { redraw } from '../../ui/redraw.ts';
import { modelBindingCurrentId } from './bindings.ts';
import { kindRow, modelProviderList, type ModelKind } from './kinds.ts';
import { modelsPage } from './page.ts';

const PROV_TONES = ['tone-a', 'tone-b', 'tone-c', 'tone-d', 'tone-e', 'tone-f'];

/** A provider keeps its tone, whatever it is called. */
function provIcon({ id, name }: ProviderProfile): HTMLElement {
  const letter = /[\p{L}\p{N}]/u.exec(name)?.[0].toUpperCase() ?? '＋';
  let hash = 0;
  for (let at = 0; at < id.length; at += 1) hash = (hash * 31 + id.charCodeAt(at)) % 997;
  return build('span', `prov-icon ${PROV_TONES[hash % PROV_TONES.length]}`, letter);
}

export const isInUse = (kind: ModelKind, { id }: ProviderProfile) =>
  id === (kind === 'chat' ? state.settings.defaultChatModel.providerId : modelBindingCurrentId(kind));

function describe(kind: ModelKind, provider: ProviderProfile): string {
  const { model, models, selectedModels } = provider;
  const isDefault = isInUse(kind, provider);
  const chosen = isDefault && state.settings.defaultChatModel.model;
  const shown = kind === 'chat' ? chosen || selectedModels?.[0] || models?.[0] || '未选模型' : model;
  return [isDefault && '● 默认', shown, kindRow(kind).protocolName(provider)].filter(Boolean).join(' · ');
}

function buildProvRow(kind: ModelKind, provider: ProviderProfile): HTMLElement {
  const isActive = provider.id === modelsPage.openId;
  const remove = build('span', 'prov-del', icon('trash', 'icon icon-16'));
  remove.role = 'button';
  remove.title = remove.ariaLabel = '删除这个提供商';
  const chevron = build('span', 'prov-chev', '›');
  chevron.ariaHidden = 'true';
  const texts = [providerName(provider), describe(kind, provider)] as const;
  const gap = kindRow(kind).gap(provider);
  const copy = build('span', 'prov-copy', build('span', 'prov-name', texts[0]), build('span', 'prov-desc', texts[1]));
  if (gap) copy.firstChild!.after(build('span', 'prov-gap', gapMark(gap)));
  const data = { providerId: provider.id, key: provider.id };
  const row = buildButton(`prov-row${isActive ? ' is-active' : ''}`, data, provIcon(provider), copy, chevron, remove);
  row.ariaLabel = [...texts, gap && gapMark(gap)].filter(Boolean).join('，');
  if (isActive) row.ariaCurrent = 'true';
  return row;
}

export function renderProviderList(box: HTMLElement, kind: ModelKind) {
  const rows = modelProviderList(kind).map((provider) => buildProvRow(kind, provider));
  redraw(box, ...(rows.length > 0 ? rows : [build('p', 'prov-empty', '还没有添加')]));
}

export function renderProviderHead(box: HTMLElement, kind: ModelKind, provider: ProviderProfile) {
  const { name, protocolName } = kindRow(kind);
  const chips = [protocolName(provider), kind === 'chat' && `${provider.selectedModels?.length ?? 0} 个模型`].filter(
    (text) => text !== false,
  );
  redraw(
    box,
    provIcon(provider),
    build('span', 'model-provider-name', providerName(provider)),
    build('span', 'model-provider-chip is-accent', name),
    ...chips.map((text) => build('span', 'model-provider-chip', text)),
  );
}
