/** How the providers look: the list of one kind, and the head above the open provider's detail. */
import { gapMark } from '../../base/gap.ts';
import { providerName } from '../../providers/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import { changeSettings } from '../save.ts';
import { modelBindingCurrentId } from './bindings.ts';
import { openMissingField } from './detail-fields.ts';
import { findProvider, kindRow, type ModelKind, modelProviderList } from './kinds.ts';
import { modelsPage, openProviderDetail } from './navigation.ts';
import { removeProvider } from './providers.ts';

const PROV_TONES = ['tone-a', 'tone-b', 'tone-c', 'tone-d', 'tone-e', 'tone-f'];

/** The provider's icon. Its colour follows from the id, so it stays when the provider is renamed. */
function provIcon({ id, name }: ProviderProfile): TemplateResult {
  const letter = /[\p{L}\p{N}]/u.exec(name)?.[0].toUpperCase() ?? '＋';
  let hash = 0;
  for (let at = 0; at < id.length; at += 1) hash = (hash * 31 + id.charCodeAt(at)) % 997;
  return html`<span class="prov-icon ${PROV_TONES[hash % PROV_TONES.length]}">${letter}</span>`;
}

export const isInUse = (kind: ModelKind, { id }: Pick<ProviderProfile, 'id'>) =>
  id === (kind === 'chat' ? state.settings.defaultChatModel.providerId : modelBindingCurrentId(kind));

function describe(kind: ModelKind, provider: ProviderProfile): string {
  const { model, models, selectedModels } = provider;
  const isDefault = isInUse(kind, provider);
  const chosen = isDefault && state.settings.defaultChatModel.model;
  const shown = kind === 'chat' ? chosen || selectedModels?.[0] || models?.[0] || '未选模型' : model;
  return [isDefault && '● 默认', shown, kindRow(kind).protocolName(provider)].filter(Boolean).join(' · ');
}

export function providerList(kind: ModelKind): unknown {
  const providers = modelProviderList(kind);
  if (providers.length === 0) return html`<p class="prov-empty">还没有添加</p>`;
  return repeat(
    providers,
    ({ id }) => id,
    (provider) => providerRow(kind, provider),
  );
}

function providerRow(kind: ModelKind, provider: ProviderProfile): TemplateResult {
  const { id } = provider;
  const isActive = id === modelsPage.openId;
  const gap = kindRow(kind).gap(provider);
  const open = () => (gap ? openMissingField({ kind, id }) : openProviderDetail(kind, id));
  const remove = (event: MouseEvent) => {
    event.stopPropagation();
    // The second tap of a finger was meant for the row, whose button has only come with the first.
    if (event.detail < 2) void askToDelete(kind, id);
  };
  // The row's delete button is for pointers only: screen readers know no button within another. The detail has one for
  // everybody.
  return html`<button
    type="button"
    class="prov-row ${isActive ? 'is-active' : ''}"
    data-provider-id=${id}
    aria-current=${isActive ? 'true' : nothing}
    @click=${open}
  >
    ${provIcon(provider)}
    <span class="prov-copy">
      <span class="prov-name">${providerName(provider)}</span>
      ${gap ? html`<span class="prov-gap">${gapMark(gap)}</span>` : nothing}
      <span class="prov-desc">${describe(kind, provider)}</span>
    </span>
    <span class="prov-chev" aria-hidden="true">›</span>
    <span class="prov-del" title="删除这个提供商" aria-hidden="true" @click=${remove}>
      ${icon('trash', 'icon icon-16')}
    </span>
  </button>`;
}

export function providerHead(kind: ModelKind, provider: ProviderProfile): TemplateResult {
  const { name, protocolName } = kindRow(kind);
  return html`${provIcon(provider)}
    <span class="model-provider-name">${providerName(provider)}</span>
    <span class="model-provider-chip is-accent">${name}</span>
    <span class="model-provider-chip">${protocolName(provider)}</span>
    ${
      kind === 'chat'
        ? html`<span class="model-provider-chip">${`${provider.selectedModels?.length ?? 0} 个模型`}</span>`
        : nothing
    }`;
}

export async function askToDelete(kind: ModelKind, id: string) {
  const name = providerName(findProvider(kind, id));
  const { deletionNote, deletionNoteInUse = deletionNote } = kindRow(kind);
  const note = isInUse(kind, { id }) ? deletionNoteInUse : deletionNote;
  const question = `删除${kind === 'chat' ? '提供商' : ''}「${name}」？\n\n${note}`;
  if (await showCustomConfirm(question, '确认', { plain: true })) changeSettings(() => removeProvider(kind, id));
}
