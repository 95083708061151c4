/** Finds the services that only a backup names, and puts the user's own back in their place. */
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import type { PartRows } from '../store/rows.ts';
import type { Values } from '../store/values.ts';
import type { Secrets } from './format.ts';
import { isOfficial, type Service, servicesIn } from './services.ts';

/** The choice of a conversation's own model, and the parts below it. */
const MODEL_CHOICE = ['modelPair', 'modelPair/providerId', 'modelPair/model'];

/**
 * What tells services apart. At one address, each key may be somebody else's account. A maker has several addresses for
 * one account.
 */
const nameOf = ({ url, key }: Service) =>
  JSON.stringify([isOfficial(url) ? url.origin : url.href.replace(/\/+$/, ''), key]);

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
