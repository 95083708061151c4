/** Tells the user which keys the phone can no longer decrypt, by the names of their services, and leads to the fields. */
import type { ProviderRef } from '../base/gap.ts';
import { providerName } from '../providers/models/pairs.ts';
import { SEARCH_PROVIDERS } from '../providers/web-search/providers.ts';
import { openSettingsAt } from '../settings/frame/open-at.ts';
import { kindRow, KINDS, modelProviderList } from '../settings/models/kinds.ts';
import { SEARCH_PROVIDER_IDS } from '../state/config/search-providers.ts';
import { oldKeyName, type SecretName } from '../state/settings/secrets.ts';
import { alertWithAction, gapField } from '../ui/error-alert.ts';

interface LostKey {
  owner: string;
  lead(): void;
}

export function tellOfLostKeys(names: readonly SecretName[]) {
  const keys = [...providerKeys(names), ...searchKeys(names)];
  // Older versions have left copies, which nothing uses any more.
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

const searchKeys = (names: readonly SecretName[]): LostKey[] =>
  SEARCH_PROVIDER_IDS.filter((id) => names.includes(`searchApiKey_${id}`)).map((id) => ({
    owner: `${SEARCH_PROVIDERS[id].label}（联网搜索）`,
    lead: () => openSettingsAt('tab-model', 'settingTavilyApiKey'),
  }));
