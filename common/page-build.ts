/** The build that a page's source names; empty when it is no page of ours. `vite.config.ts` writes it there. */
export const buildIn = (html: string): string => /<meta name="build" content="(\w+)">/.exec(html)?.[1] ?? '';
