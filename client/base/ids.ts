/** Identifier of a new conversation, message, folder, favourite or task, unique in practice. */
export function generateId(): string {
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return `id_${Date.now().toString(36)}_${random}`;
}
