/** The button that says whose memories are shown, and the list to choose another conversation from. */

/** Puts it into the page's toolbar. `chosen` is called after another conversation was chosen. */
export function startConversationFilter(_chosen: () => void) {}
