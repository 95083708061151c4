/** Whether the chat model takes pictures, learnt from real requests. There is one verdict at a time, for one model. */
import { state } from '../../state/app-state.ts';
import { persistSettings } from '../../state/settings/index.ts';
import { activeChatSettings } from './pairs.ts';

export function modelVisionCacheKey(baseUrl: string, model: string): string {
  return `${baseUrl.trim().replace(/\/+$/, '')}|${model.trim()}`;
}

/** The verdict on the default chat model; null while nobody knows. */
export function cachedModelImageVerdict(): boolean | null {
  const { baseUrl, model } = activeChatSettings();
  const { chatModelVision, chatModelVisionKey } = state.settings;
  return chatModelVisionKey === modelVisionCacheKey(baseUrl, model) ? chatModelVision : null;
}

export function rememberModelImageVerdict(verdict: boolean | null, baseUrl: string, model: string): void {
  state.settings.chatModelVision = verdict;
  state.settings.chatModelVisionKey = verdict === null ? '' : modelVisionCacheKey(baseUrl, model);
  persistSettings();
}
