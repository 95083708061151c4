/** Finds the services that only a backup names, and puts the user's own back in their place. */
import { partKey } from '../../common/parts.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import type { PartRows } from '../store/rows.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';
import { isOfficial, isOldForm, type Service, servicesIn, settingsOf } from './services.ts';

/** The choice of a conversation's own model, and the parts below it. */
const MODEL_CHOICE = ['modelPair', 'modelPair/providerId', 'modelPair/model'];

/**
 * What tells services apart. At one address, each key may be somebody else's account. A maker has several addresses for
 * one account.
 */
const nameOf = ({ url, key }: Service) =>
  JSON.stringify([isOfficial(url) ? url.origin : url.href.replace(/(?<!\/)\/+$/, ''), key]);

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
