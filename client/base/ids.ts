/** Makes an id of the time and random digits, which is unique in practice. */
export function newId(prefix: string, digits: number): string {
  // `Math.random` may give fewer digits.
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + digits)
    .padEnd(digits, '0');
  return `${prefix}_${Date.now().toString(36)}_${random}`;
}

/** The id of a new conversation, message, folder, favourite or task. */
export const generateId = () => newId('id', 6);

/**
 * The id of a new provider. `kind` is empty for chat providers. Ids must not contain "|", which joins them with the
 * name of a model.
 */
export const newProviderId = (kind = '') => newId(kind ? `prov_${kind}` : 'prov', 4);
