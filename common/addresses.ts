/**
 * Where the AI vendors and feeds that the product knows by name are reached.
 * Nowhere else does an address stand in the code; presets build theirs from these.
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
