/**
 * What this page is at work on for the user: the replies and the tasks under way. It goes on, and so does the page's
 * connection, while they look at something else.
 */
export const atWork = new Set<object>();
