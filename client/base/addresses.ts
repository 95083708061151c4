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

/**
 * Whether a URL's host is the vendor's domain or a subdomain of it. Only the host counts: this decides which
 * key is sent there.
 */
export function isVendorUrl(vendor: keyof typeof ADDRESSES, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const domain = new URL(ADDRESSES[vendor]).hostname.replace(/^api\./, '');
  return `.${new URL(address).hostname}`.endsWith(`.${domain}`);
}
