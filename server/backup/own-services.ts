/** Finds the services that only a backup names, and puts the user's own back in their place. */
import { asText, isRecord } from '../../common/json.ts';
import { partKey } from '../../common/parts.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import { FIRST_PROVIDER_NAME } from '../../common/service-settings.ts';
import { withoutEnd } from '../../common/text.ts';
import type { PartRows } from '../store/rows.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';
import { idOf, isOfficial, isOldForm, keysOf, type Service, servicesIn, settingsOf } from './services.ts';

/** The choice of a conversation's own model, and the parts below it. */
const MODEL_CHOICE = ['modelPair', 'modelPair/providerId', 'modelPair/model'];

/**
 * What tells services apart. At one address, each key may be somebody else's account. A maker has several addresses for
 * one account.
 */
const nameOf = ({ url, key }: Service) =>
  JSON.stringify([isOfficial(url) ? url.origin : withoutEnd(url.href, /\//), key]);

/** What keeps a page from making providers of an older version's services. */
const MIGRATED = [
  'defaultChatModel',
  'ttsProviderMigrated',
  'asrProviderMigrated',
  'mimoCredsSplitMigrated',
  'asrKeySplitMigrated',
];

/**
 * Has the next page make providers of an older version's services, where the user has set up none yet. To be called
 * before such a backup is merged.
 */
export function makeRoomForOld(values: Values, backup: Pick<Values, 'texts'>, fromPhone: Secrets) {
  const theirs = settingsOf(backup);
  const isWanted = isOldForm(theirs) && servicesIn(backup, {}).length > 0;
  if (!isWanted || servicesIn(values, fromPhone).length > 0) return;
  // Each new page begins with an empty provider. Without a list of its own, the backup's only one takes that place.
  const hasList = Array.isArray(theirs.chatProviders) && theirs.chatProviders.length > 0;
  const names = hasList ? MIGRATED : ['chatProviders', ...MIGRATED];
  const data = Object.fromEntries(names.map((name) => [partKey(SETTINGS_KEY, name), null]));
  values.write({ data, parts: true });
}

/**
 * To be called before a merge. What it returns is called afterwards, and leaves out the empty provider of a device on
 * which nobody had set up one: beside the other device's providers, it would look like one that has lost its key.
 */
export function watchEmptyProviders(values: Values, backup: Pick<Values, 'texts'>, fromPhone: Secrets) {
  const before = settingsOf(values);
  const [ours, theirs] = [before, settingsOf(backup)].map((settings) => new Set(providersOf(settings).map(idOf)));

  return () => {
    const settings = settingsOf(values);
    const { ofProviders } = keysOf(values, fromPhone);
    // The page, which only hides such a provider, knows whether it has ever had a key, and asks less of the address
    // (`client/providers/models/pairs.ts`).
    const isEmpty = (provider: Record<string, unknown>) => {
      const [id, url] = [idOf(provider), URL.parse(asText(provider.baseUrl).trim())];
      const isNew = !(ours!.has(id) && theirs!.has(id));
      return isNew && provider.name === FIRST_PROVIDER_NAME && !ofProviders[id] && (!url || isOfficial(url));
    };
    const all = providersOf(settings);
    const filled = all.filter((provider) => !isEmpty(provider));
    const chatProviders = filled.length > 0 ? filled : all.slice(-1);
    if (chatProviders.length === all.length) return;
    const hasDefault = chatProviders.some((provider) => idOf(provider) === settings.defaultChatModel?.providerId);
    const { defaultChatModel } = hasDefault ? settings : before;
    values.write({ data: { [SETTINGS_KEY]: JSON.stringify({ ...settings, chatProviders, defaultChatModel }) } });
  };
}

const providersOf = ({ chatProviders }: Record<string, unknown>) =>
  Array.isArray(chatProviders) ? chatProviders.filter(isRecord) : [];

/** To be called before an import, in the same transaction. */
export function watchServices(values: Values, backup: PartRows, fromPhone: Secrets) {
  // Without a key, nobody else can read there what was said.
  const known = new Set(
    servicesIn(values, fromPhone).flatMap((service) => [nameOf(service), nameOf({ ...service, key: '' })]),
  );
  const keys = values.texts([SECRETS_KEY]);
  const choices = backup.children(CONVERSATIONS_KEY).flatMap(([name]) =>
    MODEL_CHOICE.map((member) => {
      const part = `${CONVERSATIONS_KEY}/${name}/${member}`;
      return [part, values.part(part)] as const;
    }),
  );

  return {
    /** The services that a page would ask from now on, and didn't before. */
    added: () => servicesIn(values, fromPhone).filter((service) => !known.has(nameOf(service))),

    /**
     * Puts back the keys, and the models that conversations have chosen. The settings, which name everything else, are
     * the caller's.
     */
    putBack() {
      values.write({ data: keys });
      const changed = choices.filter(([part, text]) => text !== values.part(part));
      values.write({ data: Object.fromEntries(changed), parts: true });
    },
  };
}
