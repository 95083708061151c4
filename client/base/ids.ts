/** Makes an id of the time and random digits, which is unique in practice. */
export function newId(prefix: string, digits: number): string {
  // `Math.random` may give fewer digits.
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + digits)
    .padEnd(digits, '0');
  return `${prefix}_${Date.now().toString(36)}_${random}`;
}

/** No id of this program is older. In ids of others, such as msg_3f2a9c1d_0, the digits mostly give an earlier time. */
const FIRST = Date.UTC(2020);

/** The time at which an id was made, in milliseconds; 0 for ids without one. */
export function timeOfId(id: string): number {
  const [, digits = ''] = /^[a-z]+_([a-z\d]{8})_/.exec(id) ?? [];
  const time = Number.parseInt(digits, 36);
  return time >= FIRST ? time : 0;
}

/** The id of a new conversation, message, folder, favourite or task. */
export const generateId = () => newId('id', 6);

/**
 * The id of a new provider. `kind` is empty for chat providers. Ids must not contain "|", which joins them with the
 * name of a model.
 */
export const newProviderId = (kind = '') => newId(kind ? `prov_${kind}` : 'prov', 4);
