/** The page on which the user reads what the persona remembers. */
export function startMemoryPage() {}
