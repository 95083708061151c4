/** Leads from a notice that a provider can't answer to the field that the user has to fill or to change. */
import type { Gap, ProviderRef } from '../../base/gap.ts';
import { openOverlay } from '../../state/view.ts';
import { switchSettingsTab } from '../frame/tabs.ts';
import { DETAIL_FIELDS } from './detail-fields.ts';
import { findProvider, kindRow } from './kinds.ts';
import { openProviderDetail, setModelSectionView } from './page.ts';
import { openModelAddPage } from './wizard/draft.ts';

/** Works from every screen. If there is no provider yet, it opens the wizard. */
export function openMissingField({ kind, id }: ProviderRef, refused: Gap = 'key') {
  openModelsTab();
  const provider = findProvider(kind, id);
  if (!provider) return openModelAddPage(kind);
  openProviderDetail(kind, id);

  const gap = kindRow(kind).gap(provider) ?? refused;
  const field = DETAIL_FIELDS[kind].find(
    ({ member, template }) => member === gap && (!template || template === provider.apiFormat),
  );
  // These two aren't members of the provider, so they have no entry in the table.
  const control = field?.control ?? (kind === 'chat' ? '.cpc-manual-model' : '#mimoTtsCloneSamplePick');
  focusInSight(`.model-detail[data-kind="${kind}"] ${control}`);
}

/** Leads to the choice of the model that looks at pictures. */
export function openVisionChoice() {
  openModelsTab();
  setModelSectionView('prefs');
  focusInSight('#settingVisionModelPair');
}

function openModelsTab() {
  openOverlay('settings');
  if (!document.getElementById('tab-model')!.checkVisibility()) switchSettingsTab('tab-model');
}

function focusInSight(selector: string) {
  const control = document.querySelector<HTMLElement>(selector)!;
  control.focus({ preventScroll: true });
  control.scrollIntoView({ block: 'center' });
}
