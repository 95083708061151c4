import { newId } from '../base/ids.ts';

/** Says of which kind a provider is, but for chat providers, which came first. No id holds a bar: keys of chat models are split there. */
export const newProviderId = (tag = '') => newId(tag ? `prov_${tag}` : 'prov', 4);
