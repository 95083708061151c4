/**
 * Tells the user which keys the phone can no longer decrypt, by the names of their services, and leads to the fields. Also
 * tells when it doesn't keep what they have changed.
 */
import type { SecretName } from '../../common/service-settings.ts';
import type { ProviderRef } from '../base/gap.ts';
import { providerName } from '../providers/models/pairs.ts';
import { currentSearchProvider } from '../providers/web-search/providers.ts';
import { openSettingsAt } from '../settings/frame/open-at.ts';
import { kindRow, KINDS, modelProviderList } from '../settings/models/kinds.ts';
import { state } from '../state/app-state.ts';
import { secretsLost, secretsRefused } from '../state/settings/index.ts';
import { oldKeyName } from '../state/settings/secrets.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { alertWithAction, gapField } from '../ui/error-alert.ts';

const NOT_KEPT = '手机没能存下刚才对 Key 的改动：现在照常有效，关掉应用后就作废了。请重启手机，再改一次。';

interface LostKey {
  owner: string;
  lead(): void;
}

export function startLostKeys() {
  secretsLost.add(tellOfLostKeys);
  secretsRefused.add(() => void showCustomAlert(NOT_KEPT, 'Key 没有存下来'));
}

function tellOfLostKeys(names: readonly SecretName[]) {
  const keys = [...providerKeys(names), ...searchKeys(names)];
  // What is lost may be unused, such as copies that older versions have left.
  if (keys.length === 0) return;
  const owners = keys.map(({ owner }) => owner).join('\n');
  void alertWithAction(
    `手机解不开这些服务的 Key，请重新填写：\n\n${owners}`,
    'Key 要重新填写',
    '去填 Key',
    keys[0]!.lead,
  );
}

const providerKeys = (names: readonly SecretName[]): LostKey[] =>
  KINDS.flatMap((kind) =>
    modelProviderList(kind)
      .filter(({ id }) => names.includes('chatProviderKeys') || names.includes(oldKeyName(id)))
      .filter((provider) => kindRow(kind).gap(provider) === 'key')
      .map((provider) => {
        const place: ProviderRef = { kind, id: provider.id };
        return { owner: `${providerName(provider)}（${kindRow(kind).name}）`, lead: () => gapField.call(place) };
      }),
  );

/** The settings have a field only for the search service in use. */
function searchKeys(names: readonly SecretName[]): LostKey[] {
  const { id, def } = currentSearchProvider();
  if (!state.settings.tavilySearchEnabled || !names.includes(`searchApiKey_${id}`)) return [];
  return [{ owner: `${def.label}（联网搜索）`, lead: () => openSettingsAt('tab-model', 'settingTavilyApiKey') }];
}
