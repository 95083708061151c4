/**
 * How far work on files has come in this process. Whoever waits for it can tell a slow drive from one that doesn't
 * answer.
 */
export const progress = { steps: 0 };
