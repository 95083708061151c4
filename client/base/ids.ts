/** Unique in practice: the time, and so many random digits. */
export function newId(prefix: string, digits: number): string {
  // A short fraction has fewer.
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + digits)
    .padEnd(digits, '0');
  return `${prefix}_${Date.now().toString(36)}_${random}`;
}

/** Identifier of a new conversation, message, folder, favourite or task. */
export const generateId = () => newId('id', 6);
