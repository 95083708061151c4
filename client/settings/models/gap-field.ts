/** Leads from a notice that a provider lacks something to the field for it. */
import type { ProviderRef } from '../../base/gap.ts';
import { openOverlay } from '../../state/view.ts';
import { switchSettingsTab } from '../frame/tabs.ts';
import { DETAIL_FIELDS } from './detail-fields.ts';
import { findProvider, kindRow } from './kinds.ts';
import { openProviderDetail } from './page.ts';
import { openModelAddPage } from './wizard/draft.ts';

/** Works from every screen. If there is no provider yet, it opens the wizard. */
export function openMissingField({ kind, id }: ProviderRef) {
  openOverlay('settings');
  if (!document.getElementById('tab-model')!.checkVisibility()) switchSettingsTab('tab-model');
  const provider = findProvider(kind, id);
  if (!provider) return openModelAddPage(kind);
  openProviderDetail(kind, id);

  const gap = kindRow(kind).gap(provider) ?? 'key';
  const field = DETAIL_FIELDS[kind].find(
    ({ member, template }) => member === gap && (!template || template === provider.apiFormat),
  );
  // The reference audio isn't a member of the provider, so it has no entry in the table.
  const control = document.querySelector<HTMLElement>(
    `.model-detail[data-kind="${kind}"] ${field?.control ?? '#mimoTtsCloneSamplePick'}`,
  )!;
  control.focus({ preventScroll: true });
  control.scrollIntoView({ block: 'center' });
}
