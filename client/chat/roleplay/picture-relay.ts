/** A vision model looks at the user's picture and tells the persona's model in words. */
import { isAbortError } from '../../base/errors/coerce.ts';
import { state } from '../../state/app-state.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { withoutLogin } from '../models/base-url.ts';
import { describeImageWithVision, resolveVisionConfig } from './vision.ts';
import { VisionFailure } from './vision-failure.ts';

const NO_VISION_HINT = `未配置视觉模型，图片将直接发送给当前模型（若当前模型不支持图片会报错）。
建议在 设置 → 模型 → 对话模型 → 图片转述 里从「对话模型」已勾选的模型里选一个多模态模型（如 Qwen-VL / Qwen2.5-VL），图片会自动转述成文字后再回答。`;

/** The user's words with what the vision model has seen; null when the persona's model must look for itself. */
export async function relayPicture(
  text: string,
  imageDataUrl: string,
  signal?: AbortSignal | null,
): Promise<string | null> {
  const { baseUrl, model } = resolveVisionConfig();
  if (!state.settings.visionEnabled || !baseUrl || !model) {
    hintOnce();
    return null;
  }
  try {
    const seen = await describeImageWithVision(text, imageDataUrl, signal);
    return seen.trim() ? withDescription(text.trim(), seen.trim()) : null;
  } catch (error) {
    if (isAbortError(error)) throw error;
    const { message } = error as Error;
    console.error('[Vision] 视觉模型转述失败:', message, withoutLogin(baseUrl), model);
    throw new VisionFailure(message, model);
  }
}

function withDescription(words: string, seen: string): string {
  const note = `（多模态模型已经看过用户发来的图片，它对图片和这句话的回复是：${seen}\n以上只供参考。请以你自己的口吻自然地接着说，不要复述参考内容，也不要提到多模态模型或参考。）`;
  return words ? `${words}\n${note}` : note;
}

function hintOnce() {
  if (state._visionHintShown) return;
  state._visionHintShown = true;
  void showCustomAlert(NO_VISION_HINT, '图片模式提示');
}
