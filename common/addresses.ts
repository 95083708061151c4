/** Addresses on the internet that the program knows by itself. */

/**
 * Where the plug-in store is published: under each base lie `store/index.json` and `store/packages/`.
 * An empty one isn't published yet.
 */
export const STORE = {
  /** The small store that comes with the page, so relative to it. */
  site: '.',
  /** The same files on a content delivery network, and on two other hosts of it. */
  cdn: '',
  mirrors: ['', ''],
};

/**
 * The URLs of all AI providers and search services that the product knows. Presets build theirs on these
 * and no other file names a host.
 */
export const ADDRESSES = {
  deepseek: 'https://api.deepseek.com',
  openai: 'https://api.openai.com',
  anthropic: 'https://api.anthropic.com',
  gemini: 'https://generativelanguage.googleapis.com',
  mimo: 'https://api.xiaomimimo.com',
  minimax: 'https://api.minimaxi.com',
  dashscope: 'https://dashscope.aliyuncs.com',
  siliconflow: 'https://api.siliconflow.cn',
  jina: 'https://api.jina.ai',
  tavily: 'https://api.tavily.com',
} as const;
