/** Some models take no pictures, and say so only when they are shown one. */
import { state } from '../../state/app-state.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { modelVisionCacheKey, rememberModelImageVerdict } from '../models/image-verdict.ts';
import type { ChatTarget } from '../types.ts';

const REFUSAL =
  /not a multimodal|not multimodal|does not support (image|vision|multimodal model)|(vision|image).*not supported|(不支持|无法).{0,4}图片/i;

const HINT = `当前主模型不支持图片，所以这次"看屏幕"只能读到文字（控件清单）。

想真正让它看图：把「设置 → 模型」里的对话模型换成多模态模型（如 Qwen-VL / GLM-4V / GPT-4o），或在「视觉模型」里配一个。`;

/** The models that have refused a picture since the page was loaded. */
const refusing = new Set<string>();

const keyOf = ({ baseUrl, model }: ChatTarget) => modelVisionCacheKey(baseUrl, model);

/** Tells the agent whether the model that is asked now is one of them. */
export function noteAskedModel(model: ChatTarget) {
  state._agentImageUnsupported = refusing.has(keyOf(model));
}

export function isPictureRefusal(error: unknown): boolean {
  return REFUSAL.test((error as Error).message);
}

export function notePictureRefused(model: ChatTarget) {
  refusing.add(keyOf(model));
  noteAskedModel(model);
  rememberModelImageVerdict(false, model.baseUrl, model.model);
  if (state._agentImageUnsupportedShown) return;
  state._agentImageUnsupportedShown = true;
  void showCustomAlert(HINT, '主模型不支持图片');
}

export function notePictureTaken(model: ChatTarget) {
  refusing.delete(keyOf(model));
  noteAskedModel(model);
  rememberModelImageVerdict(true, model.baseUrl, model.model);
}
