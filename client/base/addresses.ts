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
