/** What the user says becomes a message. */

export function startDictation() {}
