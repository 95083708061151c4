/** How hard a chat model may be asked to think. */
export const THINKING_EFFORTS: readonly string[] = Object.freeze(['off', 'low', 'high', 'max']);
