/** Keeps the user's keys from an address that only a backup names. */
import { isRecord } from '../../common/json.ts';
import { SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { PROVIDER_LISTS, SINGLE_KEYS } from '../../common/service-settings.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';
import { idOf, keysOf, settingsOf } from './services.ts';

/**
 * Notes this computer's addresses; to be called before an import. What it returns is called afterwards, and puts back
 * the addresses of services whose keys aren't the backup's.
 */
export function holdAddresses(ours: Values, backup: Pick<Values, 'texts'>, fromPhone: Secrets) {
  const [before, theirs] = [settingsOf(ours), keysOf(backup)];

  return () => {
    const [settings, keys] = [settingsOf(ours), keysOf(ours, fromPhone)];
    const isOurs = (kind: keyof typeof keys, name: string) =>
      Boolean(keys[kind][name]) && keys[kind][name] !== theirs[kind][name];

    for (const [name, { addressIn = [] }] of Object.entries(SINGLE_KEYS))
      if (isOurs('named', name)) for (const setting of addressIn) settings[setting] = before[setting];
    for (const list of PROVIDER_LISTS) {
      const known: unknown[] = Array.isArray(before[list]) ? before[list] : [];
      const own = new Map(known.filter(isRecord).map((provider) => [idOf(provider), provider.baseUrl]));
      if (Array.isArray(settings[list]))
        settings[list] = settings[list].map((provider) =>
          isRecord(provider) && isOurs('ofProviders', idOf(provider))
            ? { ...provider, baseUrl: own.get(idOf(provider)) ?? '' }
            : provider,
        );
    }
    if (Object.keys(settings).length > 0) ours.write({ data: { [SETTINGS_KEY]: JSON.stringify(settings) } });
  };
}
