/**
 * Whether a chat model accepts pictures. Some refuse them, and only a real request tells. The settings keep the
 * verdict on one model at a time.
 */
import { withoutEnd } from '../../base/text.ts';
import { activeChatSettings } from '../../providers/models/pairs.ts';
import type { ChatTarget } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import { persistSettings } from '../../state/settings/index.ts';
import { chatNotice, type ChatNotice } from '../services.ts';

function modelVisionCacheKey(baseUrl: string, model: string): string {
  return `${withoutEnd(baseUrl.trim(), /\//)}|${model.trim()}`;
}

/** The verdict on a model, by default the usual chat model; null while it is unknown. */
export function cachedModelImageVerdict({ baseUrl, model }: ChatTarget = activeChatSettings()): boolean | null {
  const { chatModelVision, chatModelVisionKey } = state.settings;
  return chatModelVisionKey === modelVisionCacheKey(baseUrl, model) ? chatModelVision : null;
}

export function rememberModelImageVerdict(verdict: boolean | null, baseUrl: string, model: string): void {
  state.settings.chatModelVision = verdict;
  state.settings.chatModelVisionKey = verdict === null ? '' : modelVisionCacheKey(baseUrl, model);
  persistSettings();
}

/** Guesses from a model's name whether it accepts pictures, for a hint in the settings. */
export function visionModelLooksMultimodal(model: string): boolean {
  return /gpt-4o|gpt-4\.1|gpt-5|gemini|claude-3|claude-4|glm-4v|glm-4\.5v|pixtral|llava|internvl|minicpm-v|vision|multimodal|\bo[34]\b|qwen\S{0,60}vl/i.test(
    model,
  );
}

/** The models that have refused a picture since the page was loaded. */
const refusing = new Set<string>();

const keyOf = ({ baseUrl, model }: ChatTarget) => modelVisionCacheKey(baseUrl, model);

/** Whether a model is known to refuse pictures. */
export const refusesPictures = (model: ChatTarget) =>
  refusing.has(keyOf(model)) || cachedModelImageVerdict(model) === false;

export function notePictureTaken(model: ChatTarget) {
  refusing.delete(keyOf(model));
  rememberModelImageVerdict(true, model.baseUrl, model.model);
}

export function notePictureRefused(model: ChatTarget) {
  refusing.add(keyOf(model));
  rememberModelImageVerdict(false, model.baseUrl, model.model);
}

/** Tells the user, once, that the persona reads only what stands on the phone's screen. */
export function tellScreenNotSeen() {
  if (state._agentImageUnsupportedShown) return;
  state._agentImageUnsupportedShown = true;
  chatNotice.call(SCREEN_NOT_SEEN);
}

const SCREEN_NOT_SEEN: ChatNotice = {
  title: '主模型不支持图片',
  message: `当前主模型不支持图片，所以这次"看屏幕"只能读到文字（控件清单）。

想真正让它看图：把「设置 → 模型」里的对话模型换成多模态模型（如 Qwen-VL / GLM-4V / GPT-4o），或在「使用偏好 → 图片转述」里选一个。`,
  isAboutVision: true,
};
