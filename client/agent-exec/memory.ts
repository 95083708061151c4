/** The persona searches what was said, and notes down what matters. */
export function startMemoryOperations() {}
