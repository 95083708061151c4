/** Says of which kind a provider is, but for chat providers, which came first. No id holds a bar: keys of chat models are split there. */
export function newProviderId(tag = ''): string {
  const random = Math.random().toString(36).slice(2, 6).padEnd(4, '0');
  return ['prov', tag, Date.now().toString(36), random].filter(Boolean).join('_');
}
